#pragma once

#include <filesystem>
#include <string>

#include "agents/loop/tool_context.h"

namespace agents {

// For whom a run works, in which conversation, and with which model.
struct Asker {
    std::string user;    // with whose rights it works
    std::string author;  // of the workflow in which it works; "": it works for the user itself
    std::string project;
    std::string projectName;
    std::string lang;
    std::string address;         // at which the person has opened this server; "": the one of its settings
    std::string timeZone;        // of that person, as base::DistanceFromUtc takes it; "": nobody knows it
    bool mayWrite = false;       // in the project
    bool staysInFolder = false;  // strangers may talk to the agent: no command of it reaches the project's other files
    bool hasOnlyChosen = false;  // it reaches no MCP server and no knowledge base but those that somebody chose for it
    bool isForAnybody = false;   // others than members can start the workflow, so they could leave files for all
    std::string sessionUid;
    std::string product;
    std::string model;
    std::string apiKey;
    HostNode node;
    // Of a person who writes in a chat, or of whoever has begun the run: only agents who work for that one read it. "":
    // none.
    std::filesystem::path callersFolder;
    std::string sharedDir;  // of its node, for all callers: it reads there, and works in a folder of one. "": none

    // Whose agents it may use. A workflow goes on when its author is gone, with the rights of another
    // (accounts::Projects::WorksAs).
    const std::string& CardOwner() const { return author.empty() ? user : author; }
    // Whoever talks to an agent can have it repeat its prompt.
    bool MayReadTokens() const { return mayWrite && !staysInFolder; }
};

}  // namespace agents
