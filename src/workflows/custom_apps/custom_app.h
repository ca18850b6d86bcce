#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace workflows {

// A kind of node that people wrote themselves. Documents name it by its uid, as they name a built-in kind by its key. A
// project finds its own one under a uid first, and then the one that another project shares with all.
struct CustomApp {
    std::int64_t id = 0;
    std::string uid;
    std::string name;
    std::string description;
    std::string icon;
    std::string category;  // the palette's group
    std::string version;
    std::string author;
    std::string project;  // "": it belongs to all
    std::string user;     // who made it
    std::string code;
    std::string lang = "js_vm";     // or "python", "javascript"
    std::string parametersSchema;   // a JSON schema, from which the editor makes the form
    std::string parametersDefault;  // an object in JSON
    std::string outputSchema;
    int status = 1;    // 0: switched off
    int isPublic = 0;  // 1: all projects may use it
    std::string docUrl;
    std::string inheritedFrom;  // the project of its maker, once that person has left and `user` has got it; else ""
    base::Time createAt;
    base::Time updateAt;

    bool IsVisibleIn(const std::string& of) const { return project == of || project.empty() || isPublic == 1; }
    // The project whose people wrote it. An heir has seldom read the code.
    const std::string& Home() const { return inheritedFrom.empty() ? project : inheritedFrom; }
    // Whether people of another project wrote it. Its name and icon may then pretend to be anything.
    bool IsForeignIn(const std::string& of) const { return !Home().empty() && Home() != of; }
    // "" for somebody who has left: neither the heir nor whoever gets that name has written it.
    std::string Maker() const { return inheritedFrom.empty() ? user : ""; }

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
    static storage::Layout Table();
    // What a save leaves as it is.
    static constexpr std::string_view kStaying[] = {"uid", "project", "user", "status", "inheritedFrom"};
};
BOOST_DESCRIBE_STRUCT(CustomApp, (),
                      (id, uid, name, description, icon, category, version, author, project, user, code, lang,
                       parametersSchema, parametersDefault, outputSchema, status, isPublic, docUrl, inheritedFrom,
                       createAt, updateAt))

// The uid of one that was deleted, or isn't shared with all any more. Workflows may still name it, and must not get
// another project's code for it.
struct DeletedCustomApp {
    std::int64_t id = 0;
    std::string uid;
    std::string name;         // the last one that all who may name it have seen
    std::string project;      // where it was made
    bool wasPrivate = false;  // only workflows of that project may name it; else no other one may share this uid

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(DeletedCustomApp, (), (id, uid, name, project, wasPrivate))

}  // namespace workflows
