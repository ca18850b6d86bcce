#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/embedded.h"
#include "base/json.h"

// The descriptions that stand beside the nodes' sources.
std::span<const base::EmbeddedFile> NodeTypeFiles();

namespace workflows {

// One setting of a node, as its form shows it.
struct NodeSetting {
    std::string key;
    std::string kind;  // "text", "long-text", "number", "switch", "choice", "conditions", "nodes", "workflow", ...
    json::Value initial;
    std::vector<std::string> choices;
    bool required = false;                     // the editor asks for it before a test
    std::map<std::string, std::string> when;   // other settings and the values with which this one counts
    std::map<std::string, std::string> title;  // by language
    std::map<std::string, std::string> help;
    // How the value of an expression is written into a longer text. "": with backslashes, for a reader that removes
    // them. "none": as it is. "json": with backslashes if the text is JSON, else as it is. "url": percent-encoded.
    std::string escaping;
};
BOOST_DESCRIBE_STRUCT(NodeSetting, (), (key, kind, initial, choices, required, when, title, help, escaping))

// What a kind of node is. Beside each node's source stands a .json file of the same name that says this; server and
// editor both read it.
struct NodeType {
    std::string key;    // the document's "template"
    std::string group;  // where the editor offers it
    std::string ico;
    bool starts = false;               // stands at the start of a workflow
    bool branches = false;             // may have more than one connection
    std::vector<std::string> outlets;  // the parameters that name a successor: "true", "false"
    bool fast = true;                  // the "fast" engine takes it
    bool hosted = true;                // the hosted service takes it
    // What its step changes besides the run. "": nothing, it may simply run again after a crash. "kept": it records
    // what it did under its own instance, and finds it when it runs again. "outside": it must not run twice; cut off
    // by a crash, it has failed.
    std::string effect;
    // The threads on which it works, so that slow nodes of one kind hold up no others. "": those of all "outside"
    // nodes, or for a node without an effect whichever thread has reached it.
    std::string pool;
    std::vector<NodeSetting> settings;
    std::map<std::string, std::string> title;  // by language
    std::map<std::string, std::string> help;
    std::map<std::string, std::string> keywords;  // further words that find it in the editor, parted by commas
};
BOOST_DESCRIBE_STRUCT(NodeType, (),
                      (key, group, ico, starts, branches, outlets, fast, hosted, effect, pool, settings, title, help,
                       keywords))

class NodeTypes {
public:
    // Throws std::logic_error for a file that is no description, and for a key that two files share.
    explicit NodeTypes(std::span<const base::EmbeddedFile> files);

    // Null when there is no such kind.
    const NodeType* Find(std::string_view key) const;
    const std::vector<NodeType>& All() const { return types_; }  // by group, then key

private:
    std::vector<NodeType> types_;
};

}  // namespace workflows
