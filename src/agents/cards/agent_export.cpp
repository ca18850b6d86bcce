/*
 * Turns a stored card into a document that another project can read: JSON texts become lists, uids
 * of sub-agents become names, and parts and own skill files go inside the node. One Exporter
 * serves the whole document, so its warnings and its running size of skills cover the card and its
 * parts together. ExportAgent takes the warnings over only after the node is built, because they
 * gather during the build. A skill that cannot be read costs a warning, not the export.
 */
#include "agents/cards/agent_export.h"

#include <fmt/format.h>

#include "agents/cards/agent_cards.h"
#include "agents/cards/card_tools.h"
#include "agents/cards/exported_choices.h"
#include "agents/cards/selections.h"
#include "agents/places/work_places.h"
#include "agents/skills/skill_names.h"
#include "base/text/values.h"

namespace agents {
namespace {

// Of all skills together, so that the file can be imported again.
constexpr std::size_t kMaxSkills = 20 << 20;

// A blank text stands for an empty list, and "null" for itself.
template <class T>
std::optional<std::vector<T>> Chosen(const std::string& text, std::vector<T> list) {
    // A plain vector cannot tell "null" from "[]", so the raw text is looked at once more.
    if (base::Trim(text) == "null") return {};
    return list;
}

// A text that cannot be parsed gives an empty list, so that one damaged selection does not stop
// the export.
json::Value Decoded(const std::string& text) try {
    return base::Trim(text).empty() ? json::Array() : json::Parse(text);
} catch (const base::Error&) {
    return json::Array();
}

class Exporter {
public:
    Exporter(AgentCards& cards, const Choices& choices) : cards_(cards), choices_(choices) {}

    AgentNode BuildAgentNode(const AgentCard& card) {
        AgentNode node{.name = std::string(base::Trim(card.name)),
                       .description = card.description,
                       .systemPrompt = card.systemPrompt,
                       .workDir = card.workDir,
                       .avatar = card.avatar,
                       .mcpTools = Decoded(card.mcpTools),
                       .knowledges = Chosen(card.knowledges, ParseInt64Array(card.knowledges)),
                       .builtinTools = Chosen(card.builtinTools, ParseJSONStringArray(card.builtinTools)),
                       .skills = Chosen(card.skills, ParseJSONStringArray(card.skills)),
                       .enableThinking = card.enableThinking,
                       .compaction = AgentCompactionNode{.enabled = card.compactionEnabled,
                                                         .maxContextTokens = card.compactionMaxTokens,
                                                         .reserveTokens = card.compactionReserveTokens,
                                                         .keepRecentTokens = card.compactionKeepRecentTokens}};
        // Needs the choices above to be in the node already, since it is not given the card.
        NameChoices(node, choices_, warnings);
        AddSkills(card, node);
        for (const std::string& uid : ParseJSONStringArray(card.subAgents))
            node.subAgents.names.push_back(NameOf(card, uid));
        // A card stored as its own parent would be built again and again without the test of the
        // uid.
        for (const AgentCard& part : cards_.GetAgentComponents(card.uid))
            if (part.uid != card.uid) node.embeddedSubAgents.push_back(BuildAgentNode(part));
        return node;
    }

    std::vector<std::string> warnings;

private:
    // A uid that leads to no card of this person in this project is kept as it stands. The import
    // then looks for a card with that text as its name, and refuses a top-level node when there is
    // none.
    std::string NameOf(const AgentCard& card, const std::string& uid) {
        const auto other = cards_.FindOwn(uid, card.userId, card.projectId);
        if (!other) return uid;
        if (!other->parentAgentUid.empty())
            warnings.push_back(fmt::format(
                "sub-agent \"{}\" belongs to another agent and was exported as a name reference", other->name));
        return std::string(base::Trim(other->name));
    }

    void AddSkills(const AgentCard& card, AgentNode& node) {
        // The last folder is the agent's own; the list must not be empty.
        const SkillFolder own = choices_.tools.places.SkillFolders(card.projectId, card.uid).back();
        for (const std::string& name : ParseJSONStringArray(card.skills)) try {
                // The name is tested before it leads into the folder. One that fails is passed
                // over without a warning, but still travels in node.skills.
                if (!IsSkillDirName(name) || !own.folder.List(name)) continue;
                SkillFiles read = ReadSkillFiles(own.folder.Inner(name));
                for (const std::string& path : read.skipped)
                    warnings.push_back(fmt::format("skill \"{}\": file \"{}\" was skipped", name, path));
                // The sum is never taken back. After skills of 15 MB and 6 MB the second is
                // refused, and so is one of 1 KB that follows.
                for (const SkillFile& file : read.files) skillBytes_ += file.text.size() + file.base64.size();
                // Caught just below, so it costs this skill and not the document.
                if (skillBytes_ > kMaxSkills) base::ThrowInvalid("all skills together are too large");
                node.privateSkills.push_back({name, std::move(read.files)});
            } catch (const base::Error& error) {
                warnings.push_back(fmt::format("skill \"{}\" could not be exported: {}", name, error.what()));
            }
    }

    AgentCards& cards_;
    const Choices& choices_;
    std::size_t skillBytes_ = 0;
};

}  // namespace

AgentDocument ExportAgent(AgentCards& cards, const Choices& choices, const AgentCard& card) {
    Exporter exporter(cards, choices);
    AgentDocument document{.version = AgentDocument::kVersion};
    document.agents.push_back(exporter.BuildAgentNode(card));
    if (!exporter.warnings.empty()) document.warnings = std::move(exporter.warnings);
    return document;
}

}  // namespace agents
