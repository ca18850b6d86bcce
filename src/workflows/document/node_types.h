#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/embedded.h"
#include "base/json/json.h"

// The descriptions that stand beside the nodes' sources.
std::span<const base::EmbeddedFile> NodeTypeFiles();

namespace workflows {

// One setting of a node, as its form shows it.
struct NodeSetting {
    std::string key;
    // "text", "long-text", "number", "switch", "choice", "choices", "conditions", ... "source": code in the language of
    // its only choice, which is compiled as it is written and so holds no values.
    std::string kind;
    json::Value initial;
    std::vector<std::string> choices;
    std::vector<std::string> cloudChoices;      // offered, too, by a server that has cloud functions
    bool required = false;                      // the editor asks for it before a test
    std::string instead;                        // the key of another setting that may be filled in its place
    std::map<std::string, std::string> when;    // the setting applies only while these other settings have these values
    std::map<std::string, std::string> unless;  // and only while none of these has this value
    std::map<std::string, std::string> title;   // by language
    std::map<std::string, std::string> help;
    // How the value of an expression is written into a longer text. "": as it is, but within JSON as JSON needs it.
    // "none": always as it is. "url": percent-encoded.
    std::string escaping;
    // The key of the setting with the HTTP headers that go out with this one. Their Content-Type then says how values
    // are written into it.
    std::string typedBy;
    // How its value calls other workflows. "sub_workflow": it is an id. "api_request": it is an address.
    // "script_call": it is code, or a list of it, with any number of addresses.
    std::string calls;
    std::string unit;      // of a number that the node's card shows: "second"
    std::int64_t max = 0;  // of a number, for the editor; 0: it has none
    bool fast = true;      // of a switch: the "fast" engine takes the node also while it is on
    bool words = false;    // of a schedule: takes words such as "@daily" and "mon", too
    // Of a start by anybody: with another value than its initial one, only those begin runs whom the author has chosen
    // or told a secret.
    bool admitsSome = false;
    bool large = false;  // may hold a whole file: the record of a finished step keeps only its beginning
};
BOOST_DESCRIBE_STRUCT(NodeSetting, (),
                      (key, kind, initial, choices, cloudChoices, required, instead, when, unless, title, help,
                       escaping, typedBy, calls, unit, max, fast, words, admitsSome, large))

// What a kind of node is. Beside each node's source stands a .json file of the same name that says this; server and
// editor both read it. Among its settings, {"use": "timeout"} stands for the one of that name in any
// shared_settings.json; members beside "use" replace that one's.
struct NodeType {
    std::string key;    // the document's "template"
    std::string group;  // where the editor offers it
    std::string ico;
    bool starts = false;               // stands at the start of a workflow
    bool stays = false;                // a start at which the server works as long as it is on, and may fail
    bool branches = false;             // may have more than one connection
    std::vector<std::string> outlets;  // the parameters that name a successor: "true", "false"
    bool joins = false;                // waits for several of the branches that lead to it
    bool choosesSuccessor = false;     // its step picks one of its connections: skipped, it leads nowhere
    bool fast = true;                  // the "fast" engine takes it
    bool hosted = true;                // the hosted service takes it
    // What its step changes besides the run. "": nothing, it may simply run again after a crash. "kept": it records
    // what it did under its own instance, and finds it when it runs again. "outside": it must not run twice; cut off
    // by a crash, it has failed. Once it has a deadline for its wait, its work is done, and what follows may run again.
    std::string effect;
    // The threads on which it works, so that slow nodes of one kind hold up no others. "": those of all "outside"
    // nodes, or for a node without an effect whichever thread has reached it.
    std::string pool;
    int poolSize = 0;  // how many of them work there at once; 0: `MaxAppInstParallel`

    bool api = false;            // a start that is published under a method, a module and a function
    std::string address;         // of any other start that is called from outside: the path in front of its token
    bool callerWaits = false;    // a start whose caller waits for the run's output
    bool catchesErrors = false;  // begins the branch that runs when the run fails
    bool secretOutput = false;   // its output may hold a secret, as a callback's address is
    bool leavesFiles = false;    // makes files for later nodes, which are removed when the run ends
    bool converses = false;      // keeps what people say to it
    std::string language;        // of its code, where no setting chooses one
    // The member of its output that a language model has written. Expressions read into it where it is JSON.
    std::string modelText;
    // Where its output has times as the server's local time, without an offset: "submitList.*.submitAt", or "" for the
    // output itself. Stored workflows read them so. What compares or stores moments has expressions add the offset
    // (engine::Scope), since it takes other times without one for UTC.
    std::vector<std::string> localTimes;

    // Stands for all kinds that people wrote themselves. Documents name these by a key of their own.
    bool custom = false;

    // Only for the editor, and for the pages by which agents learn to build workflows.
    bool byMembers = false;   // a start by which only members who may change the project begin runs, or the server
    bool byAnybody = false;   // all the world can begin runs, unless a setting admits only some
    std::string tool;         // of a start for agents: the kind of the nodes that follow it
    std::string repliesTo;    // the start whose sender hears what the node says, unless it has a "chat_id"
    bool races = false;       // of its branches, only the quickest goes on
    bool endsLoop = false;    // marks where a loop ends, which only its drawing makes one
    bool answers = false;     // sets the run's output
    bool givesOutput = true;  // has something to hand on to later nodes
    json::Value example;      // its output, if all of its parts are known before a run
    std::string output;       // in Markdown, for agents: what the output is, or what its example doesn't tell
    bool oneAtATime = false;  // its form offers to work for one run at a time
    // What is said about its output: "callback-address", "http-status", "child-status", "asks-people", "unread-feeds",
    // "unsent-files", "earlier-run", "more-rows", "unknown-rows", "left-to-people".
    std::string remark;
    bool cloud = false;     // the palette offers it only where the server has cloud functions
    bool frequent = false;  // the palette offers it at the top
    int rank = 0;           // its place among the starts, or among the other kinds; 0: behind those that have one

    std::vector<NodeSetting> settings;
    std::map<std::string, std::string> title;  // by language
    std::map<std::string, std::string> help;
    std::map<std::string, std::string> keywords;  // further search words for the editor, separated by commas

    // Whether a setting is neither logged nor shown to those who may only read.
    bool IsSecret(std::string_view setting) const;
    // The status by which an output tells of a failure that the node takes for an answer, as its remark says: "404" of
    // a web service, "error" of a called workflow. "" for any other output.
    std::string ErrorStatusIn(const json::Value& output) const;
};
BOOST_DESCRIBE_STRUCT(NodeType, (),
                      (key, group, ico, starts, stays, branches, joins, outlets, choosesSuccessor, fast, hosted, effect,
                       pool, poolSize, api, address, callerWaits, catchesErrors, secretOutput, leavesFiles, custom,
                       tool, repliesTo, races, endsLoop, answers, givesOutput, example, output, oneAtATime, language,
                       modelText, localTimes, remark, cloud, converses, byMembers, byAnybody, frequent, rank, settings,
                       title, help, keywords))

class NodeTypes {
public:
    // Throws std::logic_error for a file that is no description, and for a key or a shared setting's name that two
    // files share.
    explicit NodeTypes(std::span<const base::EmbeddedFile> files);

    // Null when there is no such built-in kind.
    const NodeType* Find(std::string_view key) const;
    // Any other key is taken for that of a custom kind.
    const NodeType& Traits(std::string_view key) const;
    const std::vector<NodeType>& All() const { return types_; }  // by group, then key

private:
    std::vector<NodeType> types_;
    NodeType custom_;
};

}  // namespace workflows
