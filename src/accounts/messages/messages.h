#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/data_owners.h"
#include "accounts/messages/message.h"
#include "accounts/page.h"
#include "state/cache.h"
#include "storage/database.h"

namespace accounts {

// A notice that is to be written.
struct Notice {
    std::string project;
    std::string user;
    std::string sender = {};  // whose workflow asks; "" for a notice of the server
    std::string type;         // a short label, in the user's language
    std::string title;
    std::string content;
    std::string executionUid = {};  // of the run that it is about, if it is about one
    bool isDaily = true;            // comes anew on another day
};

// The message centre. A notice lies in its project's database, so that it can be written together with its cause.
class Messages final : public DataOwner {
public:
    Messages(storage::Databases& databases, state::Cache& cache) : databases_(databases), cache_(cache) {}

    // The same notice counts once a day.
    void AddOrUpdateMessage(const Notice& notice);
    // As a part of the transaction that stores the cause, in the project's database.
    static void Add(storage::Connection& connection, const Notice& notice);
    // The user's task is done, or nobody waits for it any more. Its notice has `words` in its title, or at its end.
    static void SetTaskRead(storage::Connection& connection, const std::string& user, std::string_view words);

    // A person sees their own notices, of all projects that may ask him. A `status` of 0 stands for both.
    Page<Message> GetMessageList(const std::string& user, std::int64_t status, std::int64_t limit, std::int64_t offset);
    std::int64_t GetUnReadMessageCount(const std::string& user);
    // Marks it as read. Nothing when the user has no such notice.
    std::optional<Message> GetMessage(const std::string& user, std::int64_t id);

    // Without ids: all notices of the user. Ids of other people's notices change nothing.
    using Ids = std::optional<std::vector<std::int64_t>>;
    void SetMessagesRead(const std::string& user, const Ids& ids);
    void DeleteMessages(const std::string& user, const Ids& ids);
    // Nobody can answer or look up anything in a project that is gone.
    void StopLeftWork() override;
    void ForgetUser(const std::string& name) override;
    void ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) override;

private:
    void ChangeAll(const Ids& ids, const storage::Database::Job& change);

    storage::Databases& databases_;
    state::Cache& cache_;
};

}  // namespace accounts
