#include "chat/messages/late_notices.h"

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "base/log/log.h"
#include "base/sleep.h"
#include "chat/bots/bots.h"
#include "chat/platforms/post.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// Whoever has waited for longer has asked again, or somebody else.
constexpr auto kMaxAge = 1h;
constexpr std::chrono::milliseconds kMinPause = 4s;
constexpr std::chrono::milliseconds kMaxPause = 1min;
constexpr std::size_t kMaxBots = 16;  // at once, so that a dead platform doesn't hold up the others
constexpr std::string_view kTitle = "===== agent =====";

}  // namespace

void LateNotices::Tell(Platform& platform, const ChatMessage& message, const std::string& text) {
    try {
        platform.Say(message.chat, std::string(kTitle), text, {});
    } catch (const base::Error& error) {
        if (IsFinal(error)) throw;
        base::log::Warning("[{}] a notice must wait: {}", platform.key, error.what());
        const Bot& bot = message.chat.bot;
        databases_.OfProject(bot.project).Write([&](storage::Connection& connection) {
            LateNotice notice{.project = bot.project,
                              .triggerApp = std::string(platform.trigger),
                              .credId = bot.credentialId,
                              .triggerData = message.data,
                              .text = text};
            connection.Insert(notice);
        });
    }
}

void LateNotices::Send(const std::stop_token& stop) {
    std::erase_if(pauses_, [now = base::SteadyNow()](const auto& pause) { return pause.second <= now; });
    std::map<std::int64_t, std::vector<LateNotice>> of_bots;
    for (storage::Database* const database : databases_.All()) try {
            for (LateNotice& notice : database->Read(
                     [](storage::Connection& connection) { return connection.Select<LateNotice>("order by id"); }))
                if (!pauses_.contains(notice.credId)) of_bots[notice.credId].push_back(std::move(notice));
        } catch (const storage::Unavailable&) {
            // until the next time
        }
    if (of_bots.empty()) return;
    ++turn_;
    std::vector<std::vector<LateNotice>> lines;
    for (auto& [bot, notices] : of_bots) {
        // The platform may refuse to write to one person only.
        std::ranges::rotate(notices, notices.begin() + static_cast<std::ptrdiff_t>(turn_ % notices.size()));
        lines.push_back(std::move(notices));
    }
    std::atomic<std::size_t> next = 0;
    const auto work = [&] {
        for (std::size_t at = 0; (at = next++) < lines.size();) SendThoseOfBot(lines[at], stop);
    };
    std::vector<std::jthread> threads;
    while (threads.size() < std::min(lines.size(), kMaxBots)) threads.emplace_back(work);
}

void LateNotices::SendThoseOfBot(std::span<const LateNotice> notices, const std::stop_token& stop) try {
    for (const LateNotice& notice : notices) {
        if (stop.stop_requested()) return;
        if (!TrySend(notice, stop)) {
            const auto pause =
                std::clamp<std::chrono::milliseconds>(base::Now() - notice.createAt, kMinPause, kMaxPause);
            const std::lock_guard lock(mutex_);
            pauses_[notice.credId] = base::SteadyNow() + pause;
            return;
        }
        Delete(notice, stop);
    }
} catch (const std::exception& error) {
    base::log::Warning("Notices of project {} must wait: {}", notices.front().project, error.what());
}

// False when the platform may take it later.
bool LateNotices::TrySend(const LateNotice& notice, const std::stop_token& stop) try {
    Platform* const platform = bots_.OfTrigger(notice.triggerApp);
    if (!platform || notice.createAt < base::Now() - kMaxAge) return true;
    const auto bot = bots_.Find(*platform, notice.project, notice.credId);
    if (!bot) return true;
    const auto message = platform->Read(*bot, json::To<json::Object>(json::Parse(notice.triggerData)));
    platform->Say(message.chat, std::string(kTitle), notice.text, stop);
    return true;
} catch (const base::Error& error) {
    if (stop.stop_requested() || !IsFinal(error)) return false;
    base::log::Error("A notice of project {} is lost: {}", notice.project, error.what());
    return true;
}

// Tries on through an outage: a notice that stays would be sent again.
void LateNotices::Delete(const LateNotice& notice, const std::stop_token& stop) {
    for (;; base::Sleep(1s, stop)) try {
            databases_.OfProject(notice.project).Write([&](storage::Connection& connection) {
                connection.Delete<LateNotice>("where id=?", notice.id);
            });
            return;
        } catch (const storage::Unavailable&) {
            if (stop.stop_requested()) throw;
        }
}

}  // namespace chat
