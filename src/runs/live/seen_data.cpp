/*
 * Lets the database decide who is first: a read finds data seen earlier, and otherwise an insert
 * either wins or fails on a duplicate key.
 */
#include "runs/live/seen_data.h"

#include "base/crypto.h"
#include "runs/records/de_duplicate_data.h"

namespace runs {

bool SeenData::Add(std::int64_t workflow_id, std::string_view data, const std::string& seen_by) {
    const std::string md5 = base::MD5(data);
    const auto find_first = [&] {
        return databases_.Main().Read([&](storage::Connection& connection) {
            return connection.Find<DeDuplicateData>("where workflow_id=? and md5=?", workflow_id, md5);
        });
    };
    auto first = find_first();
    if (!first) {
        try {
            databases_.Main().Write([&](storage::Connection& connection) {
                DeDuplicateData datum{.workflowId = workflow_id, .md5 = md5, .seenBy = seen_by};
                connection.Insert(datum);
            });
            return true;
        } catch (const storage::DuplicateKey&) {
            // Another caller inserted the row after the first read, so it is read again to learn
            // whose it is.
            first = find_first();
        }
    }
    // False, too, if the row has gone by the second read.
    return first && first->seenBy == seen_by;
}

}  // namespace runs
