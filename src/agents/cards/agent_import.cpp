/*
 * Makes stored cards of document nodes and reports for each what was made, refused or lost. Import
 * takes the nodes in order; a top-level node is checked, stored, given its skills, and only then
 * are its embedded nodes handled, since they need its uid as their parent. The map byName_ grows
 * with each new card, so later nodes can name earlier ones. An error in a top-level node makes a
 * failed item, while a refused embedded node becomes a warning of its parent.
 */
#include "agents/cards/agent_import.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/cards/agent_cards.h"
#include "agents/cards/card_tools.h"
#include "base/json/page_text.h"
#include "base/text/values.h"

namespace agents {
namespace {

std::string Stored(const auto& list) { return json::Text(json::ToValue(list)); }

// The cause is more to the point than what the editor shows of a choice that it offered itself.
std::string WordsOf(const base::Error& error) { return error.Cause().empty() ? error.what() : error.Cause(); }

// An empty object means that there is no text for pages; Tell relies on that.
json::Object TextOf(base::Reason reason) {
    // Nobody has chosen it here.
    if (reason.page == "agent_cards.choice_gone") reason = base::OnPages("agent_cards.import_unknown");
    return reason.page.empty() ? json::Object() : json::PageText(reason);
}

// Both lists grow by one entry per warning, with nullopt where a text is missing, so that equal
// indexes belong together.
void Tell(const ImportWarnings& warnings, AgentImportItem& item) {
    for (const ImportWarning& warning : warnings) {
        item.warnings.push_back(warning.words);
        const json::Object text = TextOf(warning.reason);
        item.warningTexts.push_back(text.empty() ? std::nullopt : std::optional(text));
    }
}

// Of an agent's own part.
base::Reason About(const std::string& part) { return base::OnPages("agent_cards.import_part").With("name", part); }

}  // namespace

AgentImport::AgentImport(AgentCards& cards, Choices choices, std::string user, bool by_person)
    : cards_(cards), choices_(std::move(choices)), user_(std::move(user)), by_person_(by_person) {
    // If two of the listed cards share a name, the later one is found.
    for (const AgentCard& card : cards.GetAgentList(user_, choices_.project)) byName_[card.name] = card.uid;
}

AgentImportResult AgentImport::Import(const std::vector<AgentNode>& nodes) {
    for (const AgentNode& node : nodes) {
        const std::string name(base::Trim(node.name));
        // Embedded nodes are counted as well, and refused ones are in neither list. An agent with
        // two parts, one of them refused, gives a total of 3 with 2 imported and 0 failed.
        ++result_.total;
        try {
            ImportAgentNode(node);
        } catch (const base::Error& error) {
            result_.failed.push_back(
                {.name = name, .error = WordsOf(error), .text = TextOf(base::WholeReasonOf(error))});
        }
    }
    // Moving leaves the object without a usable result, and the total would go on counting, so one
    // AgentImport serves one call.
    return std::move(result_);
}

void AgentImport::ImportAgentNode(const AgentNode& node) {
    const std::string name(base::Trim(node.name));
    if (name.empty()) base::ThrowInvalid("name is required", base::OnPages("agent_cards.import_unnamed"));
    if (byName_.contains(name))
        base::ThrowInvalid(fmt::format("agent \"{}\" already exists", name), base::OnPages("agent_cards.import_taken"));
    // Done before anything is stored. CardOf drops unknown names silently, so this is the place
    // that reports them. A helper from the same document has to stand before the agents that name
    // it.
    for (const std::string& other : node.subAgents.names)
        if (!byName_.contains(other))
            base::ThrowInvalid(fmt::format("sub-agent \"{}\" does not exist in this project", other),
                               base::OnPages("agent_cards.import_helper").With("name", other));
    ImportWarnings warnings;
    const AgentCard card = CreateImportedAgent(node, "", warnings);
    // Comes after the card is stored, because the restored skills belong to the uid that it has
    // got.
    std::ranges::move(Restore(card, node), std::back_inserter(warnings));
    // An index and not a reference: embedded nodes append to the same vector, which may move its
    // items.
    const std::size_t place = result_.imported.size();
    result_.imported.push_back({.uid = card.uid, .name = name});

    std::vector<std::string> more;
    // Only top-level cards that existed before come back as uids. New parts are tied to the card
    // by their parentAgentUid and need no mention in its list.
    for (const AgentNode& part : node.embeddedSubAgents)
        if (std::string uid = ImportEmbeddedNode(part, card, warnings); !uid.empty()) more.push_back(std::move(uid));
    // The card and its parts are stored by now, so a failure is told as a warning and undoes
    // nothing.
    if (!more.empty()) try {
            cards_.AddSubAgents(card.uid, more);
        } catch (const base::Error& error) {
            warnings.push_back({fmt::format("sub-agent references were not saved: {}", error.what()), {}});
        }
    // Waits until the end, so that the item also shows what happened to the embedded nodes and
    // references.
    Tell(warnings, result_.imported[place]);
}

// The name is tested first because the other messages quote it. A part may have neither parts nor
// helpers, which keeps composition one level deep.
std::string AgentImport::ImportEmbeddedNode(const AgentNode& node, const AgentCard& parent, ImportWarnings& warnings) {
    ++result_.total;
    const std::string name(base::Trim(node.name));
    if (name.empty()) {
        warnings.push_back({"embedded sub-agent name is required", base::OnPages("agent_cards.import_unnamed")});
    } else if (!node.embeddedSubAgents.empty()) {
        warnings.push_back(
            {fmt::format("sub-agent \"{}\" cannot have its own sub-agents; only one level of composition is supported",
                         name),
             About(name)});
    } else if (!node.subAgents.empty()) {
        warnings.push_back({fmt::format("sub-agent \"{}\" cannot delegate to other agents", name), About(name)});
    } else if (const auto taken = byName_.find(name); taken != byName_.end()) {
        return ReuseName(node, parent, taken->second, warnings);
    } else try {
            // Kept apart so that the part's item shows only its own warnings; the parent's list
            // gets a copy of them.
            ImportWarnings own;
            const AgentCard card = CreateImportedAgent(node, parent.uid, own);
            std::ranges::move(Restore(card, node), std::back_inserter(own));
            warnings.insert(warnings.end(), own.begin(), own.end());
            result_.imported.push_back({.uid = card.uid, .name = name, .embedded = true});
            Tell(own, result_.imported.back());
        } catch (const base::Error& error) {
            warnings.push_back({fmt::format("sub-agent \"{}\": {}", name, WordsOf(error)), About(name)});
        }
    return {};
}

// Decides by the owner of the card that has the name already. A top-level card is left unchanged
// and its uid returned, so that the parent can name it. A part of the same parent is overwritten:
// when "Writer" stands twice under one agent, the second node replaces the contents of the first.
// The other cases end in a warning and "".
std::string AgentImport::ReuseName(const AgentNode& node, const AgentCard& parent, const std::string& uid,
                                   ImportWarnings& warnings) {
    const std::string name(base::Trim(node.name));
    const auto card = cards_.GetAgentByUid(uid);
    if (!card) {
        warnings.push_back({fmt::format("sub-agent \"{}\": {}", name, "agent not found"), About(name)});
    } else if (uid == parent.uid) {
        // Has to be tested before the next case: the parent is a top-level card too, and would be
        // returned as a helper of itself.
        warnings.push_back(
            {fmt::format("sub-agent \"{}\" has the name of the agent that it belongs to", name), About(name)});
    } else if (card->parentAgentUid.empty()) {
        warnings.push_back(
            {fmt::format("sub-agent \"{}\" already exists as a top-level agent; imported as a reference", name),
             base::OnPages("agent_cards.import_reference").With("name", name)});
        return uid;
    } else if (card->parentAgentUid != parent.uid) {
        warnings.push_back({fmt::format("sub-agent \"{}\" belongs to another agent", name), About(name)});
    } else try {
            // The same agent's part was named twice.
            AgentCard changed = CardOf(node, warnings);
            // CardOf sets neither uid nor parent. The two tie the new contents to the stored card
            // and keep it a part.
            changed.uid = uid;
            changed.parentAgentUid = parent.uid;
            choices_.tools.Check(changed, by_person_);
            cards_.UpdateAgent(changed);
            std::ranges::copy(Restore(changed, node), std::back_inserter(warnings));
        } catch (const base::Error& error) {
            warnings.push_back(
                {fmt::format("sub-agent \"{}\" was not updated: {}", name, WordsOf(error)), About(name)});
        }
    return {};
}

// The check comes before CreateAgent, so a refused card leaves nothing behind. The name enters the
// map only once the card exists, with the uid that CreateAgent gave it. An empty `parent` makes a
// top-level card.
AgentCard AgentImport::CreateImportedAgent(const AgentNode& node, const std::string& parent, ImportWarnings& warnings) {
    AgentCard card = CardOf(node, warnings);
    card.parentAgentUid = parent;
    choices_.tools.Check(card, by_person_);
    card = cards_.CreateAgent(std::move(card));
    byName_[card.name] = card.uid;
    return card;
}

// Translates names back into uids and stores nothing. What is not found among the knowledge bases
// or tools can add to the warnings.
AgentCard AgentImport::CardOf(const AgentNode& node, ImportWarnings& warnings) const {
    std::vector<std::string> asked;
    for (const std::string& name : node.subAgents.names)
        if (const auto other = byName_.find(name); other != byName_.end()) asked.push_back(other->second);
    const json::Value tools = FindTools(node, choices_, warnings);
    // Without a compaction block the card gets compaction switched on and all three numbers 0; a
    // block with `enabled` false keeps it off.
    const AgentCompactionNode compaction = node.compaction.value_or(AgentCompactionNode());
    return {.userId = user_,
            .projectId = choices_.project,
            .name = std::string(base::Trim(node.name)),
            .description = node.description,
            .systemPrompt = node.systemPrompt,
            .workDir = node.workDir,
            .avatar = node.avatar,
            .mcpTools = tools.is_null() ? "[]" : json::Text(tools),
            .knowledges = Stored(FindKnowledges(node, choices_, warnings)),
            .builtinTools = Stored(node.builtinTools),
            .skills = Stored(node.skills),
            .subAgents = Stored(asked),
            .enableThinking = node.enableThinking.value_or(true),
            .compactionEnabled = compaction.enabled.value_or(true),
            .compactionMaxTokens = compaction.maxContextTokens,
            .compactionReserveTokens = compaction.reserveTokens,
            .compactionKeepRecentTokens = compaction.keepRecentTokens};
}

ImportWarnings AgentImport::Restore(const AgentCard& card, const AgentNode& node) const {
    return RestoreImportedSkills(choices_.tools.places, cards_, card, node.privateSkills);
}

}  // namespace agents
