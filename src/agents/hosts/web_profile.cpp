/*
 * Turns the settings of a chat and the folders it works in into the Profile that the agent loop
 * runs with. BuildNodeProfile makes the common part: protocol, environment, tools and prompt
 * sections. BuildWebProfile takes that result and changes it for the web chat, so what is added to
 * the first reaches both. The tools are collected before the sections are written, because
 * KnowledgeSection may take one out again. The sections of a node's profile are left out when
 * empty, so a helper returns an empty string when it has nothing to say.
 */
#include "agents/hosts/web_profile.h"

#include <fmt/format.h>

#include <algorithm>
#include <ctime>
#include <iterator>

#include "accounts/languages.h"
#include "accounts/users.h"
#include "agents/hosts/mcp_prompts.h"
#include "agents/tools/host_info.h"
#include "agents/tools/platform/platform_tools.h"
#include "ai/knowledge/knowledge_bases.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "base/time_zones.h"

namespace agents {
namespace {

// The double braces reach the profile as they stand: these rules are joined by assignment and +=,
// not passed through fmt::format, which would turn {{ into {.
constexpr std::string_view kImageRule =
    "- When you create an image for the user, save it under {{file_storage_path}} and mention its path. The chat "
    "displays PNG, JPEG, GIF, WebP and BMP files of up to 5 MB inline, but no SVG.";
constexpr std::string_view kFormulaRule = "\n- Write formulas as plain text: the chat doesn't display LaTeX.";
// Pages download only what lies in the project.
constexpr std::string_view kFileRule =
    "\n- When you create another file for the user, such as an SVG, or an image to download, save it there, too, and "
    "link to it by its whole path: [report.csv](<{{file_storage_path}}/report.csv>). The chat downloads it.";
constexpr std::string_view kKnowledgeIntroduction =
    "These knowledge bases hold pre-indexed documents. When a question may be answered from them, call "
    "search_knowledge with the knowledge base ID.\n\n";
// Closes the list that UserContext writes, where each runtime ends in a comma and a space, so it
// has to begin with an entry of that list. The sentence is thus complete even when no runtime is
// available.
constexpr std::string_view kRuntimeRule =
    "javascript_vm (the server's own ES5 interpreter). shell runs in \"sh\", without what only bash has.";

// Former keys of cards, which stand for no tool.
constexpr std::string_view kNoTools[] = {
    "begin", "decide", "execute", "relation", "goal_host", "end_session", "platform_management"};

// "Monday, 2026-03-02 (CET, UTC+0100)", as the server's schedules count. A person whose clock shows another time means
// that one by "eight in the morning", and its day by "yesterday".
std::string Today(const std::string& time_zone) {
    // Both clocks are computed from this one moment, so no midnight or change to summer time can
    // pass between the two readings.
    const base::Time moment = base::Now();
    const std::time_t now = std::chrono::system_clock::to_time_t(moment);
    std::tm parts{};
    localtime_r(&now, &parts);
    char text[100];
    std::string today(text, std::strftime(text, sizeof text, "%A, %Y-%m-%d (%Z, UTC%z)", &parts));
    const auto distance = base::DistanceFromUtc(time_zone, moment);
    // A zone without a known distance, or with the same one as the server, adds nothing. The
    // comparison must come before gmtime_r overwrites `parts`.
    if (!distance || distance->count() == parts.tm_gmtoff) return today;
    // The sign is printed apart from the digits, so the minutes are counted without it: -12600
    // seconds give 210 minutes and UTC-0330. For -1800 seconds the hours are 0 and couldn't carry
    // a sign themselves.
    const auto minutes = std::chrono::abs(*distance) / std::chrono::minutes(1);
    // Shifting the moment and reading it as UTC gives the user's wall clock without touching the
    // time zone of the process.
    const std::time_t there = now + distance->count();
    gmtime_r(&there, &parts);
    const std::string_view day(text, std::strftime(text, sizeof text, "%A, %Y-%m-%d", &parts));
    return today + fmt::format(" on the server, by whose clock schedules go. The user's clock: {}, UTC{}{:02}{:02}, {}",
                               time_zone, distance->count() < 0 ? '-' : '+', minutes / 60, minutes % 60, day);
}

std::string LanguageName(std::string_view code) {
    if (code == "de") return "German";
    if (code == "ru") return "Russian";
    if (code == "ptBr") return "Português (Brasil)";
    if (code == "zhCn" || code == "zhTc") return "Chinese";
    return "English";
}

// A failure to load skills costs the prompt only this section: a base::Error is logged and becomes
// an empty string, which the caller leaves out.
std::string SkillSection(const WebChatConfig& config, const WorkPlace& place) try {
    if (config.skills.empty()) return {};
    std::vector<Skill> skills = GetSkills(place.skillFolders);
    std::erase_if(skills, [&](const Skill& skill) { return !skill.IsNamedIn(config.skills); });
    return GenerateSkillDescriptionPrompt(skills);
} catch (const base::Error& error) {
    base::log::Warning("[web_agent] load skills failed: {} {}", error.what(), error.Cause());
    return {};
}

}  // namespace

Section SubAgentSection() {
    return {
        "SUB-AGENTS",
        "The tools whose names begin with agent_ are other agents. Call one when its specialty matches the task. Give "
        "it a self-contained task: it cannot see this conversation, and its final answer comes back as the "
        "observation."};
}

Env WebProfiles::EnvironmentOf(const WebChatConfig& config, const WorkPlace& place) {
    // Nobody's page tells the language of those who write to a workflow's agent.
    const auto language = [&] {
        if (config.node.byStranger) return std::string("the language of the question");
        // A chat without a language of its own takes that of the built-in administrator. Codes
        // that LanguageName doesn't know end up as English.
        return LanguageName(config.lang.empty()
                                ? services_.languages.GetLanguage(std::string(accounts::kBuiltInAdministrator))
                                : config.lang);
    };
    Env env{.language = language(),
            .today = Today(config.timeZone),
            .workDir = place.workDir,
            .sharedDir = place.sharedDir};
    // Both values are set only after GetSystemInfo has returned, so a failure leaves them as they
    // were, and the language, the day and the folders still reach the prompt.
    try {
        const SystemInfo system = GetSystemInfo();
        env.os = system.os + "/" + system.architecture;
        env.shell = system.shell;
    } catch (const base::Error&) {
        // The prompt goes without.
    }
    return env;
}

std::string WebProfiles::UserContext(const WebChatConfig& config) {
    // The workflow's author is not the one who writes.
    std::string text = config.node.byStranger ? "" : fmt::format("Current User: {}\n", config.user);
    text += fmt::format("Project Space: {} (ID: {})\n",
                        config.projectName.empty() ? config.project : config.projectName, config.project);
    // Only who builds workflows writes scripts for their nodes.
    if (!config.BuildsWorkflows()) return text;
    text += "Languages for the scripts of workflow nodes: ";
    for (const ScriptRuntimeInfo& runtime : services_.runtimes.DetectScriptRuntimes())
        if (runtime.available) text += fmt::format("{} {}, ", runtime.language, runtime.version);
    return text.append(kRuntimeRule);
}

std::string WebProfiles::KnowledgeSection(const WebChatConfig& config, std::vector<std::string>& tools) {
    constexpr std::string_view kTool = "search_knowledge";
    // Without the search tool the model couldn't use the list, so the knowledge bases aren't even
    // looked up.
    if (std::ranges::find(tools, kTool) == tools.end()) return {};
    std::string list;
    for (const ai::Knowledge& base : services_.knowledge.GetKnowledges(config.project, config.knowledges)) {
        list += fmt::format("- **ID: {}**\n  - Name: {}\n", base.id, base.name);
        if (!base.desc.empty()) list += fmt::format("  - Description: {}\n", base.desc);
        if (base.topK > 0) list += fmt::format("  - Default Top K: {}\n", base.topK);
        list += "\n";
    }
    // With no entries, the tool is erased from the caller's own list, so the model isn't offered a
    // search that has nothing to look in.
    if (!list.empty()) return std::string(kKnowledgeIntroduction).append(base::Trim(list));
    std::erase(tools, kTool);
    return {};
}

Profile WebProfiles::BuildNodeProfile(const WebChatConfig& config, const WorkPlace& place) {
    Profile profile{.identity = config.systemMessage,
                    .protocol = {.endSession = "end_session", .askUser = "ask_followup_question"},
                    .env = EnvironmentOf(config, place),
                    .maxTurns = config.maxTurns,
                    .product = config.product,
                    .model = config.model,
                    .compaction = config.compaction,
                    .textEndsTurn = true};
    // Keys that name no registered tool are dropped silently, as are the former ones, so a card
    // that still holds them goes on working. The card's order is kept.
    for (const std::string& key : config.builtInTools)
        if (services_.tools.Get(key) && std::ranges::find(kNoTools, key) == std::end(kNoTools))
            profile.tools.push_back(key);
    for (const std::string& skill : config.skills)
        std::ranges::move(PlatformToolsOf(skill), std::back_inserter(profile.parseOnly));
    const auto add = [&](const char* title, std::string content) {
        if (!content.empty()) profile.sections.push_back({title, std::move(content)});
    };
    // Runs before KnowledgeSection, so it gets the list of tools as the card gave it. Its two
    // texts go to different places among the sections, hence the separate moves below.
    McpPrompts::Sections mcp = services_.mcp.PrepareMCPPrompt(config, profile.tools);
    add("MCP SERVERS", std::move(mcp.servers));
    add("KNOWLEDGE BASES", KnowledgeSection(config, profile.tools));
    add("AVAILABLE SKILLS", SkillSection(config, place));
    add("EXTERNAL MCP SERVERS", std::move(mcp.external));
    return profile;
}

Profile WebProfiles::BuildWebProfile(const WebChatConfig& config, const WorkPlace& place) {
    Profile profile = BuildNodeProfile(config, place);
    profile.protocol.endSession.clear();
    // Nobody opens files by their paths but the editor's chat.
    const bool is_in_editor = !config.sessionUid.empty();
    // Assigned, not appended, so it has to come before the rules below, which begin with a line
    // break.
    if (is_in_editor) profile.protocol.rules = kImageRule;
    if (is_in_editor && place.isInProject) profile.protocol.rules += kFileRule;
    profile.protocol.rules += kFormulaRule;
    if (std::string external = services_.mcp.ConfigSection(config); !external.empty())
        profile.sections.push_back({"EXTERNAL MCP CONFIG", std::move(external)});
    // Needs no check for emptiness, since UserContext writes the project's line in each case.
    profile.sections.push_back({"USER CONTEXT", UserContext(config)});
    return profile;
}

}  // namespace agents
