// Shows what a plugin is, and asks whether it may run. The plugin is looked at again
// after the answer: only what the user has seen is allowed.

#include <sys/stat.h>

#include "platform/json.h"
#include "service/plugins/admin_state.h"
#include "service/plugins/consent_texts.h"
#include "service/plugins/consents.h"
#include "service/plugins/plugin_text.h"
#include "service/plugins/program_check.h"

namespace mivora::plugin {

using nlohmann::json;

namespace {

// Runs the jobs that look at an installed plugin and put questions about it to the user. Both
// confirm jobs take the same path: inspect makes a snapshot, agreed shows the question and blocks
// the job's thread, a second inspect has to match the first, and then the answer is saved and the
// settings are reloaded. Permission to run comes first, and the voice acknowledgement builds on
// it. The answer travels through a mailbox shared with whoever gives it, where a ticket tells the
// current question from earlier ones.
bool declares_voice(const Inspection& now) {
  return now.manifest.offers[size_t(Capability::voice)];
}

// Voice acknowledgements are looked up and saved under this hash. It takes in the package digest
// and the program, so one given for another package or program isn't found.
std::string hash_of(const Inspection& now) { return consent_hash(now.digest.sha256, now.program); }

// For voice, the program and the signature state stay empty, while signer, team and quarantine are
// filled in either way. The question isn't complete yet: the caller passes it on to the function
// that writes its texts.
Question question_about(const Inspection& now, bool voice, bool chinese) {
  const ProgramSignature signature = program_signature(now.program);
  Question question;
  question.voice = voice;
  question.chinese = chinese;
  question.plugin_id = now.manifest.id;
  question.program = voice ? "" : now.program;
  question.signature_state = voice ? "" : signature.state;
  question.signer = fold_plugin_text(signature.signer);
  question.team = fold_plugin_text(signature.team);
  question.quarantined = signature.quarantined;
  return question;
}

}  // namespace

// Test `error` before anything else: after a refusal the other fields hold only what the earlier
// steps filled in. The caller decides whether missing consent matters, as it is no error here.
Inspection Admin::Impl::inspect(const std::string& id) {
  Inspection now;
  const auto refuse = [&now](const char* error, const std::string& detail = "") {
    now.error = error;
    now.detail = detail;
    return now;
  };
  const HostOptions& host_options = options.host;
  const std::string folder = installed(id);
  struct stat status;
  if (folder.empty()) return refuse("bad_id");
  // Doesn't follow links, so a link in the folder's place is found even if its target is gone.
  if (::lstat(folder.c_str(), &status) != 0) return refuse("not_found");
  // Reading a large package can be broken off by the stop check, which is reported as "stopped"
  // and not as "unreadable".
  now.digest = plugin_package_digest(folder, stop_check());
  if (!now.digest.ok) {
    return refuse(now.digest.stopped ? "stopped" : "unreadable", std::string(now.digest.error));
  }
  std::string problem;
  if (!load_manifest(host_options.plugins_dir, id, &now.manifest, &problem)) {
    return refuse("invalid", problem);
  }
  // The manifest has been read twice, once for the digest and once by load_manifest. If the texts
  // differ, the file changed in between, and the digest wouldn't stand for the fields in use here.
  if (now.manifest.json_text != now.digest.manifest_text) return refuse("changed");
  now.consent = consent_granted(host_options.consent_file, now.manifest, now.digest.sha256,
                                &now.program, nullptr);
  // Without consent the program is worked out from the command, so that the question can name it.
  // A command that leads to no program is an error only in this case.
  if (!now.consent && !resolve_command(now.manifest, "", &now.program, &problem)) {
    return refuse("unusable", problem);
  }
  return now;
}

void Admin::Impl::inspect_job(const std::string& id) {
  const Inspection now = inspect(id);
  if (!now.error.empty()) return fail(now.error, now.detail);
  const Manifest& manifest = now.manifest;
  json variables = json::object();
  for (const auto& [name, value] : manifest.env) {
    variables[fold_plugin_text(name)] = fold_plugin_text(value);
  }
  const ProgramSignature signature = program_signature(now.program);
  // "voice_ack" is true only together with consent; an acknowledgement on file doesn't count
  // without it.
  finish({{"id", id},
          {"name", shown_name(manifest)},
          {"version", fold_plugin_text(manifest.version)},
          {"description", fold_plugin_text(manifest.description)},
          {"declares", declared(manifest)},
          {"command", fold_plugin_text(command_line(now.program, manifest.command))},
          {"env", std::move(variables)},
          {"folder", manifest.folder},
          {"program", now.program},
          {"files", now.digest.file_count},
          {"bytes", now.digest.byte_count},
          {"digest", now.digest.sha256},
          {"signature",
           {{"state", signature.state},
            {"signer", fold_plugin_text(signature.signer)},
            {"team", fold_plugin_text(signature.team)},
            {"quarantined", signature.quarantined}}},
          {"consent", now.consent ? "granted" : "needed"},
          {"voice_ack",
           now.consent && voice_acknowledged(options.host.consent_file, id, hash_of(now))}});
}

void Admin::Impl::confirm_job(const std::string& id) {
  const std::string& file = options.host.consent_file;
  // "voice_ack_needed" tells the caller that a second question, that of confirm_voice_job, is
  // still due.
  const auto done = [&](const Inspection& now, bool asked) {
    finish(
        {{"id", id},
         {"asked", asked},
         {"voice_ack_needed", declares_voice(now) && !voice_acknowledged(file, id, hash_of(now))}});
  };
  const Inspection before = inspect(id);
  if (!before.error.empty()) return fail(before.error, before.detail);
  if (before.consent) return done(before, false);

  Question question = question_about(before, false, speaks_chinese());
  // When the texts are too long or missing, the job fails before anything is shown, so nobody can
  // agree to an incomplete question.
  switch (write_consent_question(
      options.data_dir, before.manifest,
      {before.program, before.digest.file_count, before.digest.byte_count}, &question)) {
    case QuestionTexts::too_long:
      return fail("too_long");
    case QuestionTexts::missing:
      return fail("no_confirmation", "the interface texts are missing");
    case QuestionTexts::ready:
      break;
  }
  if (!agreed(question)) return;
  const Inspection now = inspect(id);
  if (!now.error.empty()) return fail(now.error, now.detail);
  // The program is compared by itself, because the digest is taken of the plugin's folder and can
  // stay the same while the command leads to another program.
  if (now.digest.sha256 != before.digest.sha256 || now.program != before.program ||
      now.manifest.json_text != before.manifest.json_text) {
    return fail("changed");
  }
  if (!grant_consent(file, now.manifest, now.program, now.digest.sha256)) return fail("not_saved");
  // Has to follow the saving; a reload before it would still find the old state on file.
  reload();
  done(now, true);
}

void Admin::Impl::confirm_voice_job(const std::string& id) {
  const std::string& file = options.host.consent_file;
  const Inspection before = inspect(id);
  if (!before.error.empty()) return fail(before.error, before.detail);
  if (!declares_voice(before)) return fail("not_voice");
  if (!before.consent) return fail("needs_consent");
  const std::string hash = hash_of(before);
  if (voice_acknowledged(file, id, hash)) return finish({{"id", id}, {"asked", false}});

  Question question = question_about(before, true, speaks_chinese());
  if (write_voice_question(options.data_dir, before.manifest, &question) != QuestionTexts::ready) {
    return fail("no_confirmation", "the interface texts are missing");
  }
  if (!agreed(question)) return;
  const Inspection now = inspect(id);
  if (!now.error.empty()) return fail(now.error, now.detail);
  // The hash stands for digest and program at once. Consent is tested again because it may have
  // gone while the question was open.
  if (!now.consent || hash_of(now) != hash) return fail("changed");
  if (!grant_voice_ack(file, id, hash)) return fail("not_saved");
  reload();
  finish({{"id", id}, {"asked", true}});
}

// Otherwise the job has its error already. No answer in time is a no.
bool Admin::Impl::agreed(const Question& question) {
  const auto refuse = [this](const char* error) {
    fail(error);
    return false;
  };
  // The answer callback keeps its own reference to the mailbox, so an answer that comes after this
  // object is gone still finds it alive.
  const std::shared_ptr<Mailbox> box = mailbox;
  uint64_t ticket = 0;
  {
    const std::lock_guard lock(box->mutex);
    if (box->closed) return refuse("stopped");
    // If this question gets ticket 5, the end of the wait raises the counter to 6, and a late
    // answer carrying 5 is dropped.
    ticket = ++box->ticket;
    box->answer.reset();
  }
  set_state("waiting");
  const auto answer = [box, ticket](bool yes) {
    {
      const std::lock_guard lock(box->mutex);
      if (box->ticket != ticket || box->answer) return;
      box->answer = yes;
    }
    box->changed.notify_all();
  };
  if (!hooks.ask || !hooks.ask(question, answer)) return refuse("no_confirmation");

  bool closed = false;
  std::optional<bool> given;
  {
    std::unique_lock lock(box->mutex);
    // The condition is tested before sleeping too, so an answer given while `ask` was still
    // running isn't missed. It asks whether there is an answer, not which, so a no ends the wait
    // as well.
    box->changed.wait_for(lock, std::chrono::milliseconds(options.answer_timeout_ms),
                          [&] { return box->closed || box->answer; });
    closed = box->closed;
    given = box->answer;
    ++box->ticket;
  }
  set_state("running");
  // A stop outweighs an answer: even a yes that arrived just before it is refused. The question is
  // withdrawn in both cases, since it may still be on the screen.
  if (closed || !given) {
    if (hooks.withdraw) hooks.withdraw();
    return refuse(closed ? "stopped" : "declined");
  }
  return *given || refuse("declined");
}

}  // namespace mivora::plugin
