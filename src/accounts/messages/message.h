#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace accounts {

// A notice for one person, behind the bell of the editor.
struct Message {
    static constexpr std::int64_t kUnread = -1;
    static constexpr std::int64_t kRead = 1;

    std::int64_t id = 0;
    std::string user;
    std::string project;
    std::string title;
    std::string md5;      // what makes two notices the same
    std::string msgType;  // a short label, in the reader's language
    std::string date;     // "20260302", local; "" for what doesn't come anew each day
    std::string content;
    std::int64_t count = 0;  // how often it came that day
    std::int64_t status = kUnread;
    base::Time createAt;
    base::Time updateAt;
    std::string sender;        // whose workflow asks; "" for a notice of the server
    std::string executionUid;  // of the run that it is about, with which it goes; "": of none

    static constexpr std::string_view kJsonOptional[] = {"sender", "executionUid"};
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(Message, (),
                      (id, user, project, title, md5, msgType, date, content, count, status, createAt, updateAt, sender,
                       executionUid))

}  // namespace accounts
