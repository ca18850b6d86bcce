#include "ai/search/dev_tools.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstdlib>

#include "base/error.h"
#include "base/log/log.h"
#include "scripts/processes/frames.h"
#include "scripts/runner.h"

namespace ai {
namespace {

constexpr std::int64_t kMaxMemory = std::int64_t(2) << 30;
constexpr std::size_t kMaxMessage = std::size_t(64) << 20;
constexpr auto kMaxSilence = std::chrono::seconds(30);

// The first of these programs that is installed and that the browser's system user may run.
std::string FindBrowser(const std::string& chosen, const scripts::Command& command) {
    for (const std::string& name : {chosen, std::string("chromium"), std::string("google-chrome")})
        if (const auto program = name.empty() ? std::nullopt : scripts::FindProgram(name, command.User()))
            return *program;
    base::ThrowInternal(
        "searching the web needs the browser Chromium: install the package chromium, or name the "
        "program in the setting ChromiumPath");
}

// Earlier versions had profiles in /tmp, and left them when they were killed. Those that still run hold theirs.
void RemoveOldProfiles() {
    std::error_code failed;
    for (std::filesystem::directory_iterator at(std::filesystem::temp_directory_path(), failed), end; at != end;
         at.increment(failed)) {
        if (!at->path().filename().native().starts_with("quenrift-browser-")) continue;
        const base::File folder(::open(at->path().c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (::flock(folder.Number(), LOCK_EX | LOCK_NB) == 0) std::filesystem::remove_all(at->path(), failed);
    }
}

}  // namespace

DevTools::DevTools(scripts::Runner& runner, const std::string& program) : watchdog_(tracker_, kMaxMemory) {
    RemoveOldProfiles();
    scripts::Sockets commands = scripts::MakeSockets();
    scripts::Sockets answers = scripts::MakeSockets();
    scripts::Command command = runner.CommandForTool("browser", {});
    const std::string browser = FindBrowser(program, command);
    profile_.emplace(command.folder, "profile", command.user);
    const std::string profile = profile_->AddFolder();
    // Chromium's own sandbox needs user namespaces, which can't be set up within that of scripts.
    command.arguments = {browser,
                         "--headless=new",
                         "--remote-debugging-pipe",
                         "--no-first-run",
                         "--no-default-browser-check",
                         "--disable-background-networking",
                         "--disable-component-update",
                         "--disable-extensions",
                         "--disable-gpu",
                         "--disable-sync",
                         "--mute-audio",
                         "--no-sandbox",
                         "--user-data-dir=" + profile,
                         "about:blank"};
    command.folder = command.variables["HOME"] = profile;
    // Chromium makes a socket there, whose path may have only 107 bytes.
    command.variables["TMPDIR"] = std::string(".");
    const char* const path = std::getenv("PATH");
    const scripts::Environment environment{{"PATH", path ? path : "/usr/bin:/bin"}};
    child_.emplace(command, environment,
                   std::initializer_list<int>{-1, -1, -1, commands.theirs.Number(), answers.theirs.Number()}, tracker_);
    hold_.emplace(watchdog_, *child_);
    commands_ = std::move(commands.ours);
    answers_ = std::move(answers.ours);
    reader_ = std::thread([this] { Read(); });
}

DevTools::~DevTools() {
    commands_.Close();
    hold_.reset();
    child_->End();
    reader_.join();
}

void DevTools::Read() {
    std::string received;
    char piece[64 << 10];
    for (ssize_t size = 0; (size = ::read(answers_.Number(), piece, sizeof piece)) > 0;) {
        std::size_t begin = 0;
        std::size_t end = received.size();  // no message ends before
        received.append(piece, static_cast<std::size_t>(size));
        for (; (end = received.find('\0', end)) != received.npos; begin = ++end)
            Take(std::string_view(received).substr(begin, end - begin));
        received.erase(0, begin);
        if (received.size() > kMaxMessage) break;
    }
    SetEnded();
}

void DevTools::SetEnded() {
    const std::lock_guard lock(mutex_);
    ended_ = true;
    changed_.notify_all();
}

// Only answers matter; what the browser tells by itself has no id.
void DevTools::Take(std::string_view message) try {
    json::Value value = json::Parse(message);
    const json::Value* const id = value.as_object().if_contains("id");
    if (!id) return;
    const std::lock_guard lock(mutex_);
    silent_since_.reset();
    const auto call = calls_.find(id->to_number<std::int64_t>());
    if (call == calls_.end()) return;
    call->second = std::move(value.as_object());
    changed_.notify_all();
} catch (const std::exception& error) {
    base::log::Warning("the browser sent something unreadable: {}", error.what());
}

bool DevTools::IsLost() {
    const std::lock_guard lock(mutex_);
    return ended_ || (silent_since_ && std::chrono::steady_clock::now() - *silent_since_ > kMaxSilence);
}

json::Object DevTools::Call(const char* method, json::Object parameters, const Limits& limits,
                            const std::string& session) {
    std::unique_lock lock(mutex_);
    const std::int64_t id = ++last_id_;
    calls_[id];
    if (!silent_since_) silent_since_ = std::chrono::steady_clock::now();
    lock.unlock();
    json::Object command{{"id", id}, {"method", method}, {"params", std::move(parameters)}};
    if (!session.empty()) command.emplace("sessionId", session);
    {
        const std::lock_guard write(write_mutex_);
        const std::string text = json::Text(command);
        if (!scripts::SendAll(commands_.Number(), {text.c_str(), text.size() + 1})) SetEnded();
    }
    lock.lock();
    const auto call = calls_.find(id);
    changed_.wait_until(lock, limits.stop, limits.deadline, [&] { return call->second || ended_; });
    const std::optional<json::Object> answer = std::move(call->second);
    calls_.erase(call);
    if (!answer) {
        if (ended_) base::ThrowInternal("the browser has ended");
        base::ThrowInternal(limits.stop.stop_requested() ? "the search was canceled" : "the browser takes too long");
    }
    if (const json::Value* const error = answer->if_contains("error"))
        throw Refused(base::codes::kInternal, fmt::format("the browser refuses {}: {}", method, json::Text(*error)));
    const json::Value* const result = answer->if_contains("result");
    return result && result->is_object() ? result->get_object() : json::Object();
}

}  // namespace ai
