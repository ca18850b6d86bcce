#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace chat {

// An account of a company's customer service at WeCom, to which people write from WeChat.
struct WeiXinKeFu {
    std::int64_t id = 0;
    std::string user;  // who has first seen it here
    std::string project;
    std::string openKfid;  // its id at WeCom
    std::string name;
    std::string avatar;
    std::string link;              // by which people reach it
    std::string corpId;            // whose it is
    std::string nextCursor;        // behind the last message that was dealt with; "": from the oldest that WeCom has
    std::int64_t pullsWanted = 0;  // how often WeCom has announced messages since they were last fetched
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WeiXinKeFu, (),
                      (id, user, project, openKfid, name, avatar, link, corpId, nextCursor, pullsWanted, createAt,
                       updateAt))

}  // namespace chat
