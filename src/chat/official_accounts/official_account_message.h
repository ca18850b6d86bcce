#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace chat {

// What somebody has written to an official account at WeChat, or done there, and how it was answered.
struct WeiXinOfficialAccountMsg {
    std::int64_t id = 0;
    std::string executionUid;  // of the run that has answered
    std::string appid;
    std::string msgid;  // the same when WeChat sends it again
    std::int64_t createTime = 0;
    std::string msgType;
    std::string receiveMsg;
    std::string responseMsg;
    std::string fromUserName;
    std::string toUserName;
    bool isUnanswered = false;  // its run has yet to answer
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WeiXinOfficialAccountMsg, (),
                      (id, executionUid, appid, msgid, createTime, msgType, receiveMsg, responseMsg, fromUserName,
                       toUserName, isUnanswered, createAt, updateAt))

}  // namespace chat
