// Calls that plugins answer, and what is taken of their answers.

#include <algorithm>
#include <cmath>

#include "platform/characters.h"
#include "platform/encodings.h"
#include "platform/json.h"
#include "service/plugins/host_state.h"
#include "service/plugins/plugin_text.h"

namespace mivora::plugin {

using nlohmann::json;

namespace {

// Host::next() lowers larger requests to this, so it also bounds what read_words() keeps.
constexpr int kMostWords = 10;
constexpr size_t kLongestWord = 32;  // UTF-16 units
constexpr size_t kMostSentences = 16;
constexpr size_t kLongestSentence = 64;  // characters
constexpr size_t kMostItems = 100;
constexpr int64_t kLongestTranslation = 30'000;
constexpr size_t kMostAlternatives = 2;
constexpr size_t kMostTags = 8;

// A key that holds JSON null gives a pointer to that null value, not a null pointer, so callers
// that tell the two apart must test is_null().
const json* member(const json& object, const char* key) {
  if (!object.is_object()) return nullptr;
  const auto found = object.find(key);
  return found == object.end() ? nullptr : &*found;
}

const std::string* text_member(const json& object, const char* key) {
  const json* value = member(object, key);
  return value && value->is_string() ? &value->get_ref<const std::string&>() : nullptr;
}

bool is_finite_number(const json* value) {
  return value && value->is_number() && std::isfinite(value->get<double>());
}

size_t characters(const std::string& text) {
  return static_cast<size_t>(std::count_if(text.begin(), text.end(), [](char c) {
    // Continuation bytes in UTF-8 look like 10xxxxxx and are skipped. For example, "é" is C3 A9,
    // of which C3 alone counts, giving 1.
    return (static_cast<unsigned char>(c) & 0xC0) != 0x80;
  }));
}

// Null for a word that is not probable enough or isn't one.
const std::string* offered_word(const json& item, double min_p) {
  // A bare string carries no probability and passes whatever min_p is.
  if (item.is_string()) return &item.get_ref<const std::string&>();
  const json* p = member(item, "p");
  // A missing or null p passes as well. With min_p 0.2, an item with p 0.1 or with a p that is
  // text is refused, while one without p is kept.
  if (p && !p->is_null() && (!p->is_number() || p->get<double>() < min_p)) return nullptr;
  return text_member(item, "text");
}

NextResult read_words(const Outcome& outcome, const json* result, size_t count, double min_p) {
  if (outcome.status != Status::ok) return {outcome.status, {}};
  const json* words = result ? member(*result, "words") : nullptr;
  if (!words || !words->is_array()) return {Status::empty, {}};
  // From here the status stays ok even if no word survives the checks; a missing list was reported
  // as empty above.
  NextResult read{Status::ok, {}};
  for (const json& item : *words) {
    // Counts the words kept, not the items seen, so a refused or repeated word doesn't use up a
    // place.
    if (read.words.size() == count) break;
    const std::string* word = offered_word(item, min_p);
    if (word && !word->empty() && kolva::platform::utf8_to_utf16(*word).size() <= kLongestWord &&
        plain_text(*word) &&
        std::find(read.words.begin(), read.words.end(), *word) == read.words.end()) {
      read.words.push_back(*word);
    }
  }
  return read;
}

std::vector<std::optional<double>> read_scores(const json& result, size_t count) {
  const json* scores = member(result, "scores");
  // Scores belong to candidates by position. A list of another length can't be matched up and is
  // dropped whole.
  if (!scores || !scores->is_array() || scores->size() != count) return {};
  std::vector<std::optional<double>> read;
  bool any = false;
  for (const json& score : *scores) {
    // One entry of the wrong kind discards the whole list, while null just leaves its candidate
    // without a score.
    if (!score.is_null() && !is_finite_number(&score)) return {};
    read.push_back(score.is_null() ? std::nullopt : std::optional(score.get<double>()));
    any = any || !score.is_null();
  }
  // For two candidates, [0.5, null] gives a score and a gap, but [null, null] gives an empty list,
  // the same as no scores at all.
  return any ? read : std::vector<std::optional<double>>();
}

std::vector<RankSentence> read_sentences(const json& result) {
  std::vector<RankSentence> read;
  const json* sentences = member(result, "sentences");
  if (!sentences || !sentences->is_array()) return read;
  for (const json& item : *sentences) {
    if (read.size() == kMostSentences) break;
    const std::string* text = text_member(item, "text");
    const json* score = member(item, "score");
    // Of sentences with equal text the first one wins, with its score. The score must be a finite
    // number before it is converted below.
    if (text && !text->empty() && characters(*text) <= kLongestSentence && plain_text(*text) &&
        is_finite_number(score) &&
        std::none_of(read.begin(), read.end(),
                     [&](const RankSentence& other) { return other.text == *text; })) {
      read.push_back({*text, *score});
    }
  }
  return read;
}

RankResult read_ranking(const Outcome& outcome, const json* result, size_t count, bool compose) {
  RankResult read{outcome.status, {}, {}};
  if (outcome.status != Status::ok) return read;
  if (result) {
    read.scores = read_scores(*result, count);
    // Sentences in the answer to a plain rank call are ignored.
    if (compose) read.sentences = read_sentences(*result);
  }
  // An ok answer from which nothing could be taken becomes empty. HostRanking::ask() remembers
  // such an answer, unlike a failure.
  if (read.scores.empty() && read.sentences.empty()) read.status = Status::empty;
  return read;
}

// Takes either a bare string or an object with "text". On false the gloss may already hold tags,
// so callers must discard it.
bool read_gloss(const json& value, Gloss* gloss) {
  const std::string* text =
      value.is_string() ? &value.get_ref<const std::string&>() : text_member(value, "text");
  if (!text) return false;
  const json* tags = member(value, "pos");
  for (const json& item : tags && tags->is_array() ? *tags : json::array()) {
    if (gloss->pos.size() == kMostTags) break;
    const std::string* tag = text_member(item, "tag");
    const json* p = member(item, "p");
    // A tag without a finite p is kept with 0, and others are forced into 0 to 1: 1.7 becomes 1.
    if (tag)
      gloss->pos.push_back(
          {*tag, is_finite_number(p) ? std::clamp(p->get<double>(), 0.0, 1.0) : 0});
  }
  gloss->text = fold_plugin_text(*text);
  // Folding can leave nothing of the text, and then the gloss counts as missing.
  return !gloss->text.empty();
}

std::optional<Translation> read_translation(const json& item) {
  Gloss main;
  if (item.is_null() || !read_gloss(item, &main)) return std::nullopt;
  Translation translation{std::move(main.text), std::move(main.pos), {}};
  const json* others = member(item, "alternatives");
  for (const json& other : others && others->is_array() ? *others : json::array()) {
    // Only usable alternatives count towards the limit, so a bad one doesn't take the place of a
    // later good one.
    if (translation.alternatives.size() == kMostAlternatives) break;
    if (Gloss gloss; read_gloss(other, &gloss))
      translation.alternatives.push_back(std::move(gloss));
  }
  return translation;
}

// `out` may be null. False for an answer of the wrong shape.
bool read_translations(const json& result, size_t count,
                       std::vector<std::optional<Translation>>* out) {
  // The shape of the whole list is checked before `out` is touched, so on false it keeps its old
  // contents. The length must equal the number of items sent, as they are matched by position.
  const json* items = member(result, "translations");
  if (!items || !items->is_array() || items->size() != count ||
      std::any_of(items->begin(), items->end(), [](const json& item) {
        return !item.is_null() && !item.is_string() && !item.is_object();
      })) {
    return false;
  }
  if (!out) return true;
  out->clear();
  // An item that is null or has no usable text becomes an empty optional, which keeps the later
  // translations at their positions.
  for (const json& item : *items) out->push_back(read_translation(item));
  return true;
}

// Runs `call`, which takes a callback, and waits for the callback.
template <typename Result, typename Call>
Result wait_for(const std::atomic<std::thread::id>& host_thread, Call call) {
  struct Waiter {
    std::mutex mutex;
    std::condition_variable done;
    std::optional<Result> result;
  };
  // Waiting on the host thread would block that thread, so there the caller gets a default result
  // at once.
  if (host_thread == std::this_thread::get_id()) return {};
  // The callback shares ownership. If the waiter were on this stack, the caller could wake and
  // return while the callback was still in notify_all().
  const auto waiter = std::make_shared<Waiter>();
  const bool taken = call([waiter](Result result) {
    {
      std::lock_guard lock(waiter->mutex);
      waiter->result = std::move(result);
    }
    waiter->done.notify_all();
  });
  // A call that wasn't taken gives no promise of a callback, so nothing is waited for.
  if (!taken) return {};
  std::unique_lock lock(waiter->mutex);
  // The predicate covers a callback that ran before the wait began, and wakeups without cause.
  // There is no time limit here: a job that was taken must have its callback run at some point, or
  // the caller hangs.
  waiter->done.wait(lock, [&] { return waiter->result.has_value(); });
  return std::move(*waiter->result);
}

}  // namespace

std::string dump(const json& value) {
  // Bytes that aren't valid UTF-8 are replaced instead of throwing, and the output has no line
  // breaks, so it fits on one line.
  return value.dump(-1, ' ', false, json::error_handler_t::replace);
}

std::string request_line(uint64_t id, const std::string& method, const std::string& params) {
  // Both strings are pasted in unescaped: the method must need no escaping and the params must be
  // JSON already. For 7, "rank" and "{}" the end reads "method":"rank","params":{}}.
  return "{\"id\":" + std::to_string(id) + R"(,"jsonrpc":"2.0","method":")" + method +
         "\",\"params\":" + params + "}";
}

std::string notification_line(const char* method, const json& params) {
  json message = {{"jsonrpc", "2.0"}, {"method", method}};
  if (!params.is_null()) message["params"] = params;
  return dump(message);
}

bool Host::Impl::accepts_calls(Capability capability) const {
  // Reads fields shared between threads, so the caller holds the mutex.
  return !stopped && thread_running && usable[at(capability)];
}

bool Host::Impl::submit(Capability capability, Job job, json* params, const std::string& context,
                        uint64_t* token) {
  size_t most = 0;
  {
    // The lock is held just to read the limit; cutting the context and writing the JSON happen
    // without it.
    std::lock_guard lock(mutex);
    if (!accepts_calls(capability)) return false;
    most = static_cast<size_t>(context_caps[at(capability)]);
  }
  (*params)["context"] = last_characters(context, most);
  job.params = dump(*params);
  {
    std::lock_guard lock(mutex);
    // Asked again because the host may have stopped, or the capability become unusable, while the
    // lock was released.
    if (!accepts_calls(capability)) return false;
    if (capability == Capability::translate) job.token = ++next_token;
    // Set under the lock, before another thread can take the job, so the caller's token is in
    // place by the time an answer comes.
    if (token) *token = job.token;
    enqueue(capability, std::move(job));
  }
  wake.set();
  return true;
}

void Host::Impl::enqueue(Capability capability, Job job) {
  std::optional<Job>& pending = mail.pending[at(capability)];
  // Each capability has one waiting place, and a newer job pushes out the older. The old job moves
  // to the dropped list, and its callback isn't run here, where the mutex is held.
  if (pending) mail.dropped.push_back(std::move(*pending));
  pending = std::move(job);
}

void Host::Impl::post(Event event) {
  constexpr size_t kMostMessages = 4096;
  {
    std::lock_guard lock(mutex);
    const bool is_message =
        event.kind == Event::Kind::message || event.kind == Event::Kind::bad_utf8;
    // Only messages are turned away when 4096 events wait. Other kinds, such as an overlong line
    // or its like, still get in until the host stops.
    if (stopped || (is_message && mail.events.size() >= kMostMessages)) return;
    mail.events.push_back(std::move(event));
  }
  wake.set();
}

bool Host::next(NextRequest request, std::function<void(NextResult)> done) {
  if (!done || request.count <= 0) return false;
  // Asking for 25 sends 10, and the same 10 limits the reading, so a plugin that returns more
  // words is cut off.
  const int count = std::min(request.count, kMostWords);
  json params = {{"lang", request.lang}, {"count", count}};
  Job job;
  job.on_answer = [done = std::move(done), count, min_p = request.min_p](const Outcome& outcome,
                                                                         const json* result) {
    done(read_words(outcome, result, static_cast<size_t>(count), min_p));
  };
  return impl_->submit(Capability::next, std::move(job), &params, request.context, nullptr);
}

bool Host::rank(RankRequest request, std::function<void(RankResult)> done) {
  return !request.candidates.empty() &&
         impl_->rank_or_compose(Capability::rank, std::move(request), std::move(done));
}

bool Host::compose(RankRequest request, std::function<void(RankResult)> done) {
  // Without candidates there is nothing to score, so the call makes sense just for a plugin that
  // can write sentences itself.
  return (!request.candidates.empty() || generates(Capability::compose)) &&
         impl_->rank_or_compose(Capability::compose, std::move(request), std::move(done));
}

bool Host::Impl::rank_or_compose(Capability capability, RankRequest request,
                                 std::function<void(RankResult)> done) {
  if (!done) return false;
  json candidates = json::array();
  for (const RankCandidate& candidate : request.candidates) {
    candidates.push_back(
        {{"text", candidate.text}, {"kind", candidate.sentence ? "sentence" : "word"}});
  }
  json params = {
      {"scheme", request.scheme}, {"input", request.input}, {"candidates", std::move(candidates)}};
  if (request.scheme != "english") params["pinyin"] = request.pinyin;
  Job job;
  // The number of candidates sent is kept for the answer, where read_scores() requires a list of
  // just that length.
  job.on_answer = [done = std::move(done), count = request.candidates.size(), capability](
                      const Outcome& outcome, const json* result) {
    done(read_ranking(outcome, result, count, capability == Capability::compose));
  };
  return submit(capability, std::move(job), &params, request.context, nullptr);
}

bool Host::translate(TranslateRequest request, int64_t timeout_ms,
                     std::function<void(TranslateResult)> done, uint64_t* token) {
  const size_t count = request.items.size();
  // Too many items are refused rather than cut, because the caller matches translations to its
  // items by position.
  if (!done || count == 0 || count > kMostItems) return false;
  json items = json::array();
  for (const TranslateItem& item : request.items) {
    items.push_back({{"text", item.text}, {"source", item.source}, {"target", item.target}});
  }
  json params = {{"items", std::move(items)}};
  Job job;
  // A timeout of 45000 becomes 30000, and a negative one becomes 0.
  job.timeout_ms = std::clamp<int64_t>(timeout_ms, 0, kLongestTranslation);
  // Checks the shape alone; on_answer below reads the same answer again, this time into the
  // result.
  job.accepts = [count](const json& result) { return read_translations(result, count, nullptr); };
  job.on_answer = [done = std::move(done), count](const Outcome& outcome, const json* result) {
    TranslateResult read{outcome, {}};
    if (outcome.status == Status::ok &&
        (!result || !read_translations(*result, count, &read.translations))) {
      // An ok outcome without a well-formed list must not reach the caller as a success with no
      // translations.
      read.outcome.status = Status::error;
    }
    done(std::move(read));
  };
  return impl_->submit(Capability::translate, std::move(job), &params, request.context, token);
}

void Host::abandon(uint64_t token) {
  if (token == 0) return;
  {
    std::lock_guard lock(impl_->mutex);
    if (impl_->stopped) return;
    Impl::Mail& mail = impl_->mail;
    const auto drop = [&](std::optional<Job>& job) {
      if (!job || job->token != token) return false;
      mail.dropped.push_back(std::move(*job));
      job.reset();
      return true;
    };
    // A job still waiting is taken out here, and the search ends at the first match. If none
    // matches, the job may already have been picked up, so the token is handed on in the abandoned
    // list.
    if (!drop(mail.stream_job) && std::none_of(mail.pending.begin(), mail.pending.end(),
                                               [&](auto& job) { return drop(job); })) {
      mail.abandoned.push_back(token);
    }
  }
  impl_->wake.set();
}

NextResult Host::next_blocking(NextRequest request) {
  // The request can be captured by reference and moved from because wait_for() runs this function
  // at most once, before it returns.
  return wait_for<NextResult>(impl_->thread_id,
                              [&](auto done) { return next(std::move(request), std::move(done)); });
}

RankResult Host::rank_blocking(RankRequest request) {
  return wait_for<RankResult>(impl_->thread_id,
                              [&](auto done) { return rank(std::move(request), std::move(done)); });
}

RankResult Host::compose_blocking(RankRequest request) {
  return wait_for<RankResult>(
      impl_->thread_id, [&](auto done) { return compose(std::move(request), std::move(done)); });
}

}  // namespace mivora::plugin
