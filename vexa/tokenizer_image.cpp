// The compiled form of a tokenizer: a header of 2200 bytes, then tables that a look-up
// searches in place. Each table starts at a multiple of 8. All numbers are
// little-endian.
//
//   token offsets  u32[tokens + 1]  into the blob, texts in byte order
//   token ids      i32[tokens]
//   merge keys     u64[merges]      left id << 32 | right id, ascending
//   merges         i32 rank, i32 id
//   added tokens   u32 offset, u32 length, i32 id, u8 strip left, u8 strip right, 2 zeros
//   scores         f64[pieces]
//   blob           texts of the tokens, of the added tokens, "<mask>"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <stdexcept>

#include "platform/files.h"
#include "platform/json.h"
#include "platform/little_endian.h"
#include "vexa/tokenizer.h"

namespace vexa {
namespace {

using kolva::platform::append_little;
using kolva::platform::load_little;
using nlohmann::json;

// These eight bytes are the only mark of the layout that attach checks. A changed layout needs
// another value, or images already on disk would be read with the wrong offsets.
constexpr std::string_view kMagic = "KVTOK002";
// The last field ends at 2196; rounding up to a multiple of 8 lets the first table follow without
// padding.
constexpr size_t kHeaderBytes = 2200;
constexpr size_t kAddedBytes = 16;
constexpr uint64_t kMaxJsonBytes = 256 << 20;
constexpr std::string_view kMaskText = "<mask>";
// The order fixes the header slots: the ids land at 32, 40, 48 and 56, right before kByteTokens,
// and attach reads them back in the same order.
constexpr const char* kSpecials[] = {"<bos>", "<eos>", "<mask>", "<pad>"};

// Offsets in the header.
constexpr size_t kTokenCount = 8;
constexpr size_t kMergeCount = 12;
constexpr size_t kAddedCount = 16;
constexpr size_t kBlobSize = 20;
constexpr size_t kUnknownId = 24;
// One i64 for each byte value: 256 * 8 = 2048 bytes, which end at kMaskOffset.
constexpr size_t kByteTokens = 64;
constexpr size_t kMaskOffset = 2112;
constexpr size_t kMaskLength = 2116;
// In the order of the tables above but without the scores, whose offset is in kScoreOffset; the
// blob takes the sixth place, at 2160.
constexpr size_t kSections = 2120;  // six offsets
constexpr size_t kIsUnigram = 2168;
constexpr size_t kScoreCount = 2172;
constexpr size_t kScoreOffset = 2176;
constexpr size_t kUnknownScore = 2184;
constexpr size_t kLongestPiece = 2192;

// Overwrites in place. The type of the value decides how many bytes are written, so the casts at
// the calls must agree with the types that attach loads.
template <class T>
void put(std::string* header, size_t offset, T value) {
  std::string bytes;
  append_little(bytes, value);
  header->replace(offset, bytes.size(), bytes);
}

using Vocabulary = std::map<std::string, int64_t>;

int64_t id_of(const Vocabulary& vocabulary, const std::string& text) {
  const auto found = vocabulary.find(text);
  return found == vocabulary.end() ? -1 : found->second;
}

// A score is found by the id of its piece; the longest piece is measured in bytes, as
// unigram_piece measures its candidates.
struct Pieces {
  std::vector<double> scores;
  size_t longest = 0;
};

// The id of a piece is its position in the list. A repeated text keeps its first id, but its score
// is still stored, so that later positions and ids stay in step.
Pieces read_pieces(const json& pieces, Vocabulary* vocabulary) {
  Pieces read;
  for (const json& piece : pieces) {
    auto text = piece.at(0).get<std::string>();
    read.longest = std::max(read.longest, text.size());
    vocabulary->emplace(std::move(text), static_cast<int64_t>(read.scores.size()));
    read.scores.push_back(piece.at(1).get<double>());
  }
  return read;
}

struct MergeEntry {
  uint64_t key;
  int32_t rank;
  int32_t id;
};

// Accepts a merge as one string, "left right", or as a pair of strings. The rank is the position
// in the list.
std::vector<MergeEntry> read_merges(const json& list, const Vocabulary& vocabulary) {
  std::vector<MergeEntry> merges;
  int32_t rank = 0;
  for (const json& entry : list) {
    std::string left;
    std::string right;
    if (entry.is_string()) {
      const auto text = entry.get<std::string>();
      // Without a blank the whole text becomes the left half and the right half stays empty.
      const size_t blank = std::min(text.find(' '), text.size());
      left = text.substr(0, blank);
      right = text.substr(std::min(blank + 1, text.size()));
    } else {
      left = entry.at(0).get<std::string>();
      right = entry.at(1).get<std::string>();
    }
    const int64_t ids[] = {id_of(vocabulary, left), id_of(vocabulary, right),
                           id_of(vocabulary, left + right)};
    // A merge is dropped unless both halves and the joined text have ids. The rank advances all
    // the same, which leaves the order of the others untouched.
    if (*std::min_element(std::begin(ids), std::end(ids)) >= 0) {
      // Ids 5 and 7 give 5 * 2^32 + 7 = 21474836487. bpe_piece must build its keys in the same
      // way.
      merges.push_back({static_cast<uint64_t>(ids[0]) << 32 | static_cast<uint32_t>(ids[1]), rank,
                        static_cast<int32_t>(ids[2])});
    }
    ++rank;
  }
  // find_merge lands on the first of equal keys. The stable sort makes that the one with the
  // lowest rank when a pair is listed twice.
  std::stable_sort(merges.begin(), merges.end(),
                   [](const MergeEntry& a, const MergeEntry& b) { return a.key < b.key; });
  return merges;
}

// BPE descriptions name the unknown token by its text, Unigram ones by its number. The result may
// be −1, which attach accepts for BPE only.
int64_t unknown_id(const json& model, const Vocabulary& vocabulary, bool unigram) {
  if (!unigram) {
    const auto text = model.find("unk_token");
    return id_of(vocabulary,
                 text != model.end() && text->is_string() ? text->get<std::string>() : "<unk>");
  }
  const auto id = model.find("unk_id");
  return id != model.end() && id->is_number() ? id->get<int64_t>() : id_of(vocabulary, "<unk>");
}

// Appends a table and tells the header where it starts.
void append_section(std::string* image, size_t header_field, std::string_view bytes) {
  // The padding must come before the offset is noted, because section refuses offsets that are not
  // multiples of 8. A size of 2201 grows to 2208.
  image->resize((image->size() + 7) / 8 * 8);
  put<uint64_t>(image, header_field, image->size());
  *image += bytes;
}

// attach_file turns this exception into false, so a bad file leads to a rebuild; from the last
// attach in the constructor it reaches the caller.
[[noreturn]] void refuse(const char* reason) {
  throw std::runtime_error(std::string("tokenizer image: ") + reason);
}

std::string_view section(std::string_view image, size_t header_field, uint64_t count,
                         size_t entry_bytes) {
  const auto offset = load_little<uint64_t>(image.data() + header_field);
  // Dividing the space that is left avoids a product that could overflow. With 100 bytes behind
  // the offset and entries of 8, up to 12 entries pass. The offset is compared first, so the
  // subtraction cannot wrap.
  if (offset % 8 != 0 || offset > image.size() || (image.size() - offset) / entry_bytes < count) {
    refuse("section out of range");
  }
  return image.substr(offset, count * entry_bytes);
}

}  // namespace

// Collects the vocabulary, reserves an empty header, gathers each table in its own string and
// joins them at the end, when the sizes are known. Throws when the description cannot be read, has
// another model type or lacks a special token.
std::string BpeTokenizer::build_image(const std::string& json_path) {
  std::string text;
  if (!kolva::platform::read_file(json_path, kMaxJsonBytes, &text)) {
    throw std::runtime_error("cannot open tokenizer: " + json_path);
  }
  const json document = json::parse(text);
  const json& model = document.at("model");
  const auto type = model.at("type").get<std::string>();
  const bool unigram = type == "Unigram";
  if (!unigram && type != "BPE") {
    throw std::runtime_error("only BPE and Unigram tokenizers are supported");
  }

  // The map sorts by unsigned bytes, the same order as string_view::compare, and the binary search
  // in token_id depends on that.
  Vocabulary vocabulary;
  Pieces pieces;
  std::vector<MergeEntry> merges;
  if (unigram) {
    pieces = read_pieces(model.at("vocab"), &vocabulary);
  } else {
    for (const auto& [token, id] : model.at("vocab").items()) {
      vocabulary.emplace(token, id.get<int64_t>());
    }
    merges = read_merges(model.at("merges"), vocabulary);
  }
  const json& added = document.at("added_tokens");
  // Tokens already in the vocabulary keep their id. The merges were read before this, so they
  // cannot refer to a token that is listed only here.
  for (const json& token : added) {
    vocabulary.emplace(token.at("content").get<std::string>(), token.at("id").get<int64_t>());
  }

  std::string image(kHeaderBytes, '\0');
  image.replace(0, kMagic.size(), kMagic);
  for (int byte = 0; byte < 256; ++byte) {
    char name[8];
    // Byte 10 is looked up as "<0x0A>". A missing name stores −1, which makes append_unknown fall
    // back to the unknown token.
    std::snprintf(name, sizeof name, "<0x%02X>", byte);
    put(&image, kByteTokens + 8 * static_cast<size_t>(byte), id_of(vocabulary, name));
  }
  put(&image, kUnknownId, unknown_id(model, vocabulary, unigram));
  for (size_t i = 0; i < std::size(kSpecials); ++i) {
    const int64_t id = id_of(vocabulary, kSpecials[i]);
    if (id < 0) throw std::runtime_error("tokenizer is missing <bos>/<eos>/<mask>/<pad>");
    put(&image, kUnknownId + 8 * (i + 1), id);
  }

  std::string offsets;
  std::string ids;
  std::string blob;
  for (const auto& [token, id] : vocabulary) {  // in byte order
    append_little(offsets, static_cast<uint32_t>(blob.size()));
    append_little(ids, static_cast<int32_t>(id));
    blob += token;
  }
  // One offset more than there are tokens, so that the last one has an end too: "a" and "ab" give
  // 0, 1, 3.
  append_little(offsets, static_cast<uint32_t>(blob.size()));

  std::string keys;
  std::string results;
  for (const MergeEntry& merge : merges) {
    append_little(keys, merge.key);
    append_little(results, merge.rank);
    append_little(results, merge.id);
  }
  std::string added_table;
  for (const json& token : added) {
    const auto content = token.at("content").get<std::string>();
    // These texts go behind the last token offset, so they lengthen the blob without disturbing
    // token_at.
    append_little(added_table, static_cast<uint32_t>(blob.size()));
    append_little(added_table, static_cast<uint32_t>(content.size()));
    append_little(added_table, static_cast<int32_t>(token.at("id").get<int64_t>()));
    added_table += static_cast<char>(token.value("lstrip", false));
    added_table += static_cast<char>(token.value("rstrip", false));
    added_table.append(2, '\0');
    blob += content;
  }
  std::string scores;
  for (const double score : pieces.scores) append_little(scores, score);

  // The offset has to be taken before the text is appended.
  put(&image, kMaskOffset, static_cast<uint32_t>(blob.size()));
  put(&image, kMaskLength, static_cast<uint32_t>(kMaskText.size()));
  blob += kMaskText;

  put(&image, kTokenCount, static_cast<uint32_t>(vocabulary.size()));
  put(&image, kMergeCount, static_cast<uint32_t>(merges.size()));
  put(&image, kAddedCount, static_cast<uint32_t>(added.size()));
  // Only now is the blob complete; an earlier size would cut off the mask text.
  put(&image, kBlobSize, static_cast<uint32_t>(blob.size()));
  put(&image, kIsUnigram, uint32_t{unigram});
  put(&image, kScoreCount, static_cast<uint32_t>(pieces.scores.size()));
  if (!pieces.scores.empty()) {
    // Ten below the worst piece, so that a known piece always beats the unknown token for the same
    // character: a lowest score of −12.5 gives −22.5.
    put(&image, kUnknownScore, *std::min_element(pieces.scores.begin(), pieces.scores.end()) - 10);
  }
  put(&image, kLongestPiece, static_cast<uint32_t>(pieces.longest));

  // The position here selects the header slot, so the order must match the one in which attach
  // asks for the sections.
  const std::string_view tables[] = {offsets, ids, keys, results, added_table};
  for (size_t i = 0; i < std::size(tables); ++i)
    append_section(&image, kSections + 8 * i, tables[i]);
  append_section(&image, kScoreOffset, scores);
  append_section(&image, kSections + 8 * std::size(tables), blob);
  return image;
}

// Points the members into the image, which must stay in place as long as they are used. It can run
// twice on one object, after a file that was refused, and therefore sets or clears everything it
// fills.
void BpeTokenizer::attach(std::string_view image) {
  // The loads from the header below do not check bounds, so this comes first.
  if (image.size() < kHeaderBytes) refuse("too small");
  if (!image.starts_with(kMagic)) refuse("bad magic");
  const auto count = [&](size_t field) {
    return static_cast<size_t>(load_little<uint32_t>(image.data() + field));
  };
  const auto id = [&](size_t field) { return load_little<int64_t>(image.data() + field); };

  token_count_ = count(kTokenCount);
  merge_count_ = count(kMergeCount);
  score_count_ = count(kScoreCount);
  unigram_ = count(kIsUnigram) == 1;
  token_offsets_ = section(image, kSections, token_count_ + 1, 4);
  token_ids_ = section(image, kSections + 8, token_count_, 4);
  merge_keys_ = section(image, kSections + 16, merge_count_, 8);
  merges_ = section(image, kSections + 24, merge_count_, 8);
  const std::string_view added = section(image, kSections + 32, count(kAddedCount), kAddedBytes);
  scores_ = section(image, kScoreOffset, score_count_, 8);
  unknown = id(kUnknownId);
  // unigram_piece bridges characters without a piece with the unknown id and recognises them by it
  // later, so it needs a real one.
  if (unigram_ && (score_count_ == 0 || unknown < 0)) refuse("unigram without scores or <unk>");
  blob_ = section(image, kSections + 40, count(kBlobSize), 1);

  const auto inside = [&](size_t offset, size_t length) {
    return offset <= blob_.size() && length <= blob_.size() - offset;
  };
  uint32_t before = 0;
  // Ascending offsets within the blob let token_at subtract and cut without checks of its own.
  for (size_t i = 0; i <= token_count_; ++i) {
    const auto offset = load_little<uint32_t>(token_offsets_.data() + 4 * i);
    if (offset < before || offset > blob_.size()) refuse("blob out of range");
    before = offset;
  }
  const size_t mask_offset = count(kMaskOffset);
  const size_t mask_length = count(kMaskLength);
  if (!inside(mask_offset, mask_length)) refuse("blob out of range");

  added_.clear();
  // Each round adds one entry, so the size of added_ is also the index of the next.
  for (; !added.empty() && added_.size() < added.size() / kAddedBytes;) {
    const char* entry = added.data() + added_.size() * kAddedBytes;
    const size_t offset = load_little<uint32_t>(entry);
    const size_t length = load_little<uint32_t>(entry + 4);
    if (!inside(offset, length)) refuse("added token out of range");
    added_.push_back({std::string(blob_.substr(offset, length)), load_little<int32_t>(entry + 8),
                      entry[12] != 0, entry[13] != 0});
  }

  mask_text = blob_.substr(mask_offset, mask_length);
  bos = id(kUnknownId + 8);
  eos = id(kUnknownId + 16);
  mask = id(kUnknownId + 24);
  pad = id(kUnknownId + 32);
  byte_tokens_.clear();
  for (size_t byte = 0; byte < 256; ++byte) byte_tokens_.push_back(id(kByteTokens + 8 * byte));
  unknown_score_ = load_little<double>(image.data() + kUnknownScore);
  longest_piece_ = count(kLongestPiece);
}

// False means that the file cannot be opened or was refused. Members set before a refusal still
// point into the closed file, so the caller has to attach another image before any look-up.
bool BpeTokenizer::attach_file(const std::string& path) {
  if (!file_.open(path)) return false;
  try {
    attach({file_.data(), file_.size()});
    return true;
  } catch (const std::exception&) {
    file_.close();
    return false;
  }
}

// Tries the kept image, then builds one and maps it from disk, and works from memory when it
// cannot be stored or mapped. An empty image_path goes straight to memory.
BpeTokenizer::BpeTokenizer(const std::string& json_path, const std::string& image_path) {
  if (!image_path.empty() && attach_file(image_path)) return;
  image_ = build_image(json_path);
  if (!image_path.empty()) {
    const size_t slash = image_path.rfind('/');
    // A bare file name or a file directly under the root has no folder to create.
    const bool folder = slash == std::string::npos || slash == 0 ||
                        kolva::platform::create_directories(image_path.substr(0, slash));
    if (folder && kolva::platform::write_file_atomically(image_path, image_) &&
        attach_file(image_path)) {
      // The members point into the mapped file by now, so the copy in memory can go.
      image_ = {};
      return;
    }
  }
  // The views refer to the member image_, not to a temporary. The mutex in the class rules out
  // copies and moves, which could leave them pointing at another object.
  attach(image_);
}

std::string_view BpeTokenizer::token_at(size_t index) const {
  const auto start = load_little<uint32_t>(token_offsets_.data() + 4 * index);
  const auto end = load_little<uint32_t>(token_offsets_.data() + 4 * index + 4);
  return blob_.substr(start, end - start);
}

// A binary search over the texts in the blob, without building any table at start.
int64_t BpeTokenizer::token_id(std::string_view text) const {
  size_t low = 0;
  size_t high = token_count_;
  while (low < high) {
    const size_t middle = low + (high - low) / 2;
    const int order = token_at(middle).compare(text);
    if (order == 0) return load_little<int32_t>(token_ids_.data() + 4 * middle);
    (order < 0 ? low : high) = order < 0 ? middle + 1 : middle;
  }
  return -1;
}

// Finds the first key that is not less than the wanted one, then tests whether it is equal.
bool BpeTokenizer::find_merge(uint64_t key, Merge* merge) const {
  size_t low = 0;
  size_t high = merge_count_;
  while (low < high) {
    const size_t middle = low + (high - low) / 2;
    if (load_little<uint64_t>(merge_keys_.data() + 8 * middle) < key) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  // The end is tested before the load, since low may lie one past the last key.
  if (low == merge_count_ || load_little<uint64_t>(merge_keys_.data() + 8 * low) != key) {
    return false;
  }
  *merge = {load_little<int32_t>(merges_.data() + 8 * low),
            load_little<int32_t>(merges_.data() + 8 * low + 4)};
  return true;
}

// Scores exist for the ids from 0 to score_count_ − 1. The −1 of a failed look-up and added tokens
// beyond the pieces give NaN, so callers must test with isnan instead of comparing.
double BpeTokenizer::piece_score(int64_t id) const {
  if (id < 0 || static_cast<size_t>(id) >= score_count_) return std::nan("");
  return load_little<double>(scores_.data() + 8 * static_cast<size_t>(id));
}

}  // namespace vexa
