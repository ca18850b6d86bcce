#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace accounts {

// A secret that a project's workflows and bots use: an account at a mail server, a database or a chat platform.
struct Credential {
    std::int64_t id = 0;
    std::string name;
    std::string desc;
    std::string project;
    std::string user;        // who wrote it last
    std::string template_;   // its kind, "smtp" for example
    bool default_ = false;   // nodes that name no credential take the project's default of the kind
    std::string others;      // the external account that it identifies, or its digest where that is a secret
    std::string parameters;  // JSON; encrypted in the table
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
    // What a save leaves as it is.
    static constexpr std::string_view kStaying[] = {"project"};
};
BOOST_DESCRIBE_STRUCT(Credential, (),
                      (id, name, desc, project, user, template_, default_, others, parameters, createAt, updateAt))

}  // namespace accounts
