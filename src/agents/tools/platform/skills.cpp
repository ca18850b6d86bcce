/*
 * Lets a model list, read, create, replace and delete skills by turning a tool's parameters into
 * one request to the server. SkillDir checks the folder's name before a skill is read, replaced or
 * deleted, so a bad name fails before anything is sent. Creating and replacing both end in
 * SaveSkill. What sets them apart is the version: a replacement brings the digest that the
 * conversation's seen versions hold for the folder, and a creation brings none. That is why
 * get_skill has to come before update_skill.
 */
#include <fmt/format.h>

#include <algorithm>

#include "agents/tools/platform/platform_tool.h"
#include "agents/tools/platform/seen_versions.h"

namespace agents {
namespace {

using Call = PlatformCall;

// A file that goes along with SKILL.md. Its content stands in text or, in place of that, in
// base64.
struct SkillFile {
    std::string path;
    std::string text;
    std::string base64;

    static constexpr std::string_view kJsonOptional[] = {"text", "base64"};
};
// Boost.Describe knows just the members listed here, so a new member has to be added to this list
// too.
BOOST_DESCRIBE_STRUCT(SkillFile, (), (path, text, base64))

bool IsSkillDir(const std::string& dir) {
    // This set holds for names of plain ASCII. It has no dot, slash or space, so "..", "a/b" and
    // "my skill" are refused.
    constexpr std::string_view kAllowed = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_-";
    // A skill whose name has other letters lies in a folder of exactly that name.
    const bool has_others = std::ranges::any_of(dir, [](char c) { return static_cast<unsigned char>(c) >= 0x80; });
    // One byte from 0x80 up, as in any UTF-8 letter beyond ASCII, switches to this looser rule,
    // where neither the length nor spaces count. So "été 1" passes here, while "ete 1" falls to
    // the rule below and fails for its space.
    if (has_others) return dir.find_first_of("/\\") == dir.npos;
    return !dir.empty() && dir.size() <= 64 && dir.find_first_not_of(kAllowed) == dir.npos;
}

// For tools that need an existing skill: an empty name is refused here, while SaveSkill lets it
// pass. It hands on the reference that Text returned, without a copy.
const std::string& SkillDir(const Call& call) {
    const std::string& dir = call.Text("dir");
    if (!IsSkillDir(dir)) base::ThrowInvalid("invalid or missing dir");
    return dir;
}

std::vector<SkillFile> FilesOf(const Call& call) {
    const std::string& text = call.Text("files");
    // A missing parameter means no further files and isn't an error.
    if (text.empty()) return {};
    try {
        const json::Value list = json::Parse(text);
        // This error is thrown inside the try, so the model reads it at the end of the longer
        // message below.
        if (!list.is_array() && !list.is_null()) base::ThrowInvalid("a list is needed");
        return json::To<std::vector<SkillFile>>(list);
    } catch (const base::Error& error) {
        // Doubled braces are how fmt writes single ones: the model reads {path, text|base64}.
        base::ThrowInvalid(fmt::format("files is not a valid JSON array of {{path, text|base64}}: {}", error.what()));
    }
}

// `version` is the one that it replaces.
std::string SaveSkill(const Call& call, const std::string& version = {}) {
    json::Object skill{{"dir", call.Text("dir")},
                       {"content", call.Required("content", "content is required (full SKILL.md with front matter)")},
                       {"agentUid", call.Text("agent_uid")}};
    // Without files the member is left out altogether, so that an update says nothing of them.
    if (const auto files = FilesOf(call); !files.empty()) skill.emplace("files", json::ToValue(files));
    // An empty name is fine for a creation, where the skill's own name is used. An update has been
    // through SkillDir before it gets here, so its name isn't empty.
    if (!call.Text("dir").empty() && !IsSkillDir(call.Text("dir")))
        base::ThrowInvalid("invalid dir: use letters, digits, underscore, or hyphen");
    // An empty version is the default argument, which is how create_skill calls this.
    if (!version.empty()) skill.emplace("version", version);
    const std::string answer = call.Post("/v1/system/save_skill_md", skill);
    const json::Value saved = ResultIn(answer);
    // Goes by the folder that the server names, as the parameter may have been empty. An answer
    // without one, such as a refusal, is returned as it came.
    const json::Value* const dir = saved.is_object() ? saved.get_object().if_contains("dir") : nullptr;
    return dir ? WithVersionOf(answer, "dir", *dir) : answer;
}

}  // namespace

std::vector<PlatformTool> SkillTools() {
    return {
        {kPlatformSkill,
         "list_skills",
         "List skills: built-in ones, the project's, and with agent_uid also that agent's own.",
         {Takes("agent_uid")},
         [](const Call& call) {
             const std::string answer = call.Send(
                 {.method = "GET", .path = "/v1/system/skills", .query = {{"agentUid", call.Text("agent_uid")}}});
             // Only pages show names in other languages.
             return WithEachEntry(answer, [](json::Object& skill) { skill.erase("locales"); });
         }},
        {kPlatformSkill,
         "get_skill",
         "Read a skill's SKILL.md.",
         {Needs("dir", "As list_skills names it."), Takes("agent_uid", "For that agent's own.")},
         [](const Call& call) {
             return call.Send({.method = "GET",
                               .path = "/v1/system/skill_md",
                               .query = {{"dir", SkillDir(call)}, {"agentUid", call.Text("agent_uid")}}});
         }},
        {kPlatformSkill,
         "create_skill",
         "Create a skill. Read skills.md of the platform skill first. With agent_uid it belongs to that agent alone, "
         "which has it at once. Without, all may have it: add it to their skills.",
         {Needs("content", "The whole SKILL.md, with its front matter."),
          Takes("dir", "The folder's name. Omit it to use the skill's."), Takes("agent_uid"),
          Takes("files", R"([{"path": "scripts/run.py", "text": "..."}], or base64 in place of text.)")},
         [](const Call& call) { return SaveSkill(call); }},
        {kPlatformSkill,
         "update_skill",
         "Replace a skill's SKILL.md: call get_skill first. Its other files stay.",
         {Needs("dir"), Needs("content"), Takes("agent_uid", "For that agent's own."),
          Takes("files", "As for create_skill.")},
         [](const Call& call) { return SaveSkill(call, call.Context().seen->DigestOf(SkillDir(call))); }},
        {kPlatformSkill,
         "delete_skill",
         AfterConfirmation("Delete a skill, of the project or of an agent."),
         {Needs("dir"), Takes("agent_uid", "For that agent's own.")},
         [](const Call& call) {
             // SkillDir runs before Post is entered, so no deletion is sent for a name that fails
             // the check.
             return call.Post("/v1/system/delete_skill",
                              {{"dir", SkillDir(call)}, {"agentUid", call.Text("agent_uid")}});
         }},
    };
}

}  // namespace agents
