#include <fmt/format.h>

#include "agents/tools/platform/platform_tool.h"

namespace agents {
namespace {

using Call = PlatformCall;

struct SkillFile {
    std::string path;
    std::string text;
    std::string base64;

    static constexpr std::string_view kJsonOptional[] = {"text", "base64"};
};
BOOST_DESCRIBE_STRUCT(SkillFile, (), (path, text, base64))

bool IsSkillDir(const std::string& dir) {
    constexpr std::string_view kAllowed = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_-";
    return !dir.empty() && dir.size() <= 64 && dir.find_first_not_of(kAllowed) == dir.npos;
}

const std::string& SkillDir(const Call& call) {
    const std::string& dir = call.Text("dir");
    if (!IsSkillDir(dir)) base::ThrowInvalid("invalid or missing dir");
    return dir;
}

std::vector<SkillFile> FilesOf(const Call& call) {
    const std::string& text = call.Text("files");
    if (text.empty()) return {};
    try {
        const json::Value list = json::Parse(text);
        if (!list.is_array() && !list.is_null()) base::ThrowInvalid("a list is needed");
        return json::To<std::vector<SkillFile>>(list);
    } catch (const base::Error& error) {
        base::ThrowInvalid(fmt::format("files is not a valid JSON array of {{path, text|base64}}: {}", error.what()));
    }
}

std::string SaveSkill(const Call& call) {
    json::Object skill{{"dir", call.Text("dir")},
                       {"content", call.Required("content", "content is required (full SKILL.md with front matter)")},
                       {"agentUid", call.Text("agent_uid")}};
    if (const auto files = FilesOf(call); !files.empty()) skill.emplace("files", json::ToValue(files));
    if (!call.Text("dir").empty() && !IsSkillDir(call.Text("dir")))
        base::ThrowInvalid("invalid dir: use letters, digits, underscore, or hyphen");
    return call.Post("/v1/system/save_skill_md", skill);
}

}  // namespace

std::vector<PlatformTool> SkillTools() {
    return {
        {kPlatformSkill,
         "list_skills",
         "List skills: system (built-in, read-only), project (shared by every agent), and agent-private ones when "
         "agent_uid is set. Each item has dir, name, description, and scope.",
         {Takes("agent_uid", "Agent uid. Set it to see that agent's private skills; omit for project scope only.")},
         [](const Call& call) {
             return call.Send(
                 {.method = "GET", .path = "/v1/system/skills", .query = {{"agentUid", call.Text("agent_uid")}}});
         }},
        {kPlatformSkill,
         "get_skill",
         "Read a skill's SKILL.md to learn what it does before assigning it to an agent.",
         {Needs("dir", "Skill directory name from list_skills."),
          Takes("agent_uid", "Agent uid. Private skills of that agent are searched first.")},
         [](const Call& call) {
             return call.Send({.method = "GET",
                               .path = "/v1/system/skill_md",
                               .query = {{"dir", SkillDir(call)}, {"agentUid", call.Text("agent_uid")}}});
         }},
        {kPlatformSkill,
         "create_skill",
         "Create a skill. content is the full SKILL.md and MUST start with YAML front matter holding name and "
         "description. With agent_uid the skill is private to that agent and enabled automatically. Without it the "
         "whole project shares the skill, and you must add it to an agent's skills yourself. System skills are "
         "read-only and cannot be created.",
         {Needs("content", "Full SKILL.md text, starting with YAML front matter (name, description)."),
          Takes("dir", "Directory name. Omit to derive it from the front matter name."),
          Takes("agent_uid", "Agent uid for an agent-private skill. Omit for a project-shared skill."),
          Takes(
              "files",
              R"(JSON array of extra files: [{"path":"scripts/run.py","text":"..."}]. Use base64 instead of text for )"
              "binary content.")},
         SaveSkill},
        {kPlatformSkill,
         "update_skill",
         "Replace a skill's SKILL.md and optional extra files. Call get_skill first; omitted extra files are kept on "
         "disk but SKILL.md is fully replaced.",
         {Needs("dir", "Skill directory name."),
          Needs("content", "Full SKILL.md text, starting with YAML front matter."),
          Takes("agent_uid", "Agent uid when the skill is agent-private. Omit for a project-shared skill."),
          Takes("files", "JSON array of extra files to write, same shape as create_skill.")},
         [](const Call& call) {
             SkillDir(call);
             return SaveSkill(call);
         }},
        {kPlatformSkill,
         "delete_skill",
         AfterConfirmation(
             "Delete a skill directory. Agent-private skills are also removed from that agent's skills config."),
         {Needs("dir", "Skill directory name."),
          Takes("agent_uid", "Agent uid to delete that agent's private skill. Omit to delete a project-shared skill.")},
         [](const Call& call) {
             return call.Post("/v1/system/delete_skill",
                              {{"dir", SkillDir(call)}, {"agentUid", call.Text("agent_uid")}});
         }},
    };
}

}  // namespace agents
