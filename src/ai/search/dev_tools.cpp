#include "ai/search/dev_tools.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <cstdlib>

#include "base/error.h"
#include "base/log/log.h"

namespace ai {
namespace {

constexpr std::int64_t kMaxMemory = std::int64_t(2) << 30;
constexpr std::size_t kMaxMessage = std::size_t(64) << 20;

std::filesystem::path MakeProfile() {
    std::string name = (std::filesystem::temp_directory_path() / "quenrift-browser-XXXXXX").string();
    if (!::mkdtemp(name.data())) base::ThrowInternal("the browser gets no folder");
    return name;
}

struct Pipe {
    base::File reading;
    base::File writing;
};
Pipe MakePipe() {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) base::ThrowInternal("the browser gets no pipe");
    return {base::File(ends[0]), base::File(ends[1])};
}

}  // namespace

DevTools::DevTools(const std::string& program) : profile_(MakeProfile()), watchdog_(tracker_, kMaxMemory) {
    Pipe commands = MakePipe();
    Pipe answers = MakePipe();
    scripts::Command command{.arguments = {program, "--headless=new", "--remote-debugging-pipe", "--no-first-run",
                                           "--no-default-browser-check", "--disable-background-networking",
                                           "--disable-component-update", "--disable-extensions", "--disable-gpu",
                                           "--disable-sync", "--mute-audio", "--user-data-dir=" + profile_.string()},
                             .folder = profile_};
    // Its own sandbox can't be set up by root.
    if (::geteuid() == 0) command.arguments.push_back("--no-sandbox");
    command.arguments.push_back("about:blank");
    const char* const path = std::getenv("PATH");
    const scripts::Environment environment{{"HOME", profile_}, {"PATH", path ? path : "/usr/bin:/bin"}};
    child_.emplace(command, environment,
                   std::initializer_list<int>{-1, -1, -1, commands.reading.Number(), answers.writing.Number()},
                   tracker_);
    hold_.emplace(watchdog_, *child_);
    commands_ = std::move(commands.writing);
    answers_ = std::move(answers.reading);
    reader_ = std::thread([this] { Read(); });
}

DevTools::~DevTools() {
    commands_.Close();
    hold_.reset();
    child_->End();
    reader_.join();
    std::error_code left;
    std::filesystem::remove_all(profile_, left);
}

void DevTools::Read() {
    std::string received;
    char piece[64 << 10];
    for (ssize_t size = 0; (size = ::read(answers_.Number(), piece, sizeof piece)) > 0;) {
        received.append(piece, static_cast<std::size_t>(size));
        std::size_t begin = 0;
        for (std::size_t end = 0; (end = received.find('\0', begin)) != received.npos; begin = end + 1)
            Take(std::string_view(received).substr(begin, end - begin));
        received.erase(0, begin);
        if (received.size() > kMaxMessage) break;
    }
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
    const auto call = calls_.find(id->to_number<std::int64_t>());
    if (call == calls_.end()) return;
    call->second = std::move(value.as_object());
    changed_.notify_all();
} catch (const std::exception& error) {
    base::log::Warning("the browser sent something unreadable: {}", error.what());
}

json::Object DevTools::Call(const char* method, json::Object parameters, const Limits& limits,
                            const std::string& session) {
    std::unique_lock lock(mutex_);
    const std::int64_t id = ++last_id_;
    calls_[id];
    lock.unlock();
    json::Object command{{"id", id}, {"method", method}, {"params", std::move(parameters)}};
    if (!session.empty()) command.emplace("sessionId", session);
    {
        const std::lock_guard write(write_mutex_);
        const std::string text = json::Text(command);
        commands_.WriteAll({text.c_str(), text.size() + 1});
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
        base::ThrowInternal(fmt::format("the browser refuses {}: {}", method, json::Text(*error)));
    const json::Value* const result = answer->if_contains("result");
    return result && result->is_object() ? result->get_object() : json::Object();
}

}  // namespace ai
