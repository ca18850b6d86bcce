#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/record.h"

namespace accounts {

// The account that the first start makes. Nobody deletes it or changes its role.
inline constexpr std::string_view kBuiltInAdministrator = "quenrift";

// A person who may sign in. Answers pick the members that they show: `password` never leaves the server.
struct User {
    std::int64_t id = 0;
    std::string project;  // uuid of the personal project
    std::string name;
    std::string nickname;
    std::string role;  // a role's name, or nothing
    std::string tel;
    std::string email;
    std::string password;  // its digest, as Passwords makes it
    bool enabled = false;
    std::string wxworkId;
    std::string telegramId;
    std::string dingtalkId;
    std::string githubId;           // its name at GitHub when the account was made
    std::int64_t githubNumber = 0;  // which GitHub gives to nobody else, unlike a name; 0: none yet
    std::string lang;
    std::string dept;
    std::string logo;
    std::string remark;
    std::string networks;  // from where it has signed in: see known_networks.h
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(User, (),
                      (id, project, name, nickname, role, tel, email, password, enabled, wxworkId, telegramId,
                       dingtalkId, githubId, githubNumber, lang, dept, logo, remark, networks, createAt, updateAt))

}  // namespace accounts
