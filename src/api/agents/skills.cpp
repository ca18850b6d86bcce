#include "api/agents/skills.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/cards/agent_cards.h"
#include "agents/cards/selections.h"
#include "agents/places/work_places.h"
#include "agents/skills/skill_archive.h"
#include "agents/skills/skill_files.h"
#include "agents/skills/skill_names.h"
#include "api/frame/routes.h"
#include "api/frame/sent_file.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "config/settings.h"

namespace api {
namespace {

namespace fs = std::filesystem;
using agents::AgentCard;
using agents::kSkillFile;
using agents::SkillFolder;
using base::codes::kPermissionDenied;

constexpr const char* kScopes[] = {"system", "project", "agent"};

struct AgentOfSkills {
    std::string agentUid;
};
BOOST_DESCRIBE_STRUCT(AgentOfSkills, (), (agentUid))

struct SkillId : AgentOfSkills {
    std::string dir;
};
BOOST_DESCRIBE_STRUCT(SkillId, (AgentOfSkills), (dir))

struct SkillText : SkillId {
    std::string content;
    std::vector<agents::SkillFile> files;
};
BOOST_DESCRIBE_STRUCT(SkillText, (SkillId), (content, files))

struct SkillInfo {
    std::string name;
    std::string dir;
    std::string path;
    std::string description;
    bool builtin = false;
    std::string scope;
    std::string rel;  // within the project's space
    std::map<std::string, agents::SkillLocaleText> locales;

    static constexpr std::string_view kJsonOptional[] = {"locales"};
};
BOOST_DESCRIBE_STRUCT(SkillInfo, (), (name, dir, path, description, builtin, scope, rel, locales))

// Where the skills of a request lie.
struct Scope {
    std::optional<AgentCard> card;     // without one, the request is about the whole project
    std::vector<SkillFolder> folders;  // the built-in ones, the project's, and those of the card

    const SkillFolder& BuiltIn() const { return folders.front(); }
    // The one that the request may change.
    const SkillFolder& Own() const { return folders.back(); }
};

Scope ScopeOf(agents::Bundle& agents, const Caller& caller, const std::string& agent) {
    Scope scope;
    const std::string uid(base::Trim(agent));
    if (!uid.empty()) {
        scope.card = agents.cards.GetAgentByUid(uid);
        if (!scope.card) base::ThrowInvalid("agent not found", base::OnPages("error.not_exist"));
        if (scope.card->userId != caller.user || scope.card->projectId != caller.project)
            throw base::Error(kPermissionDenied, "agent does not belong to current project");
    }
    scope.folders = agents.places.SkillFolders(caller.project, uid);
    return scope;
}

bool Has(const SkillFolder& place, const std::string& name) {
    const auto entries = place.folder.List("");
    return entries &&
           std::ranges::any_of(*entries, [&](const auto& entry) { return entry.isFolder && entry.name == name; });
}

// As agents read it.
std::string TextOf(const Scope& scope, const std::string& name) {
    for (auto place = scope.folders.rbegin(); place != scope.folders.rend(); ++place)
        if (const auto content = place->folder.Read(fs::path(name) / kSkillFile)) return content->bytes;
    base::ThrowInvalid("SKILL.md not found", base::OnPages("error.not_exist"));
}

SkillInfo InfoOf(const SkillFolder& place, const std::string& name) {
    SkillInfo info{.name = agents::FormatSkillName(name), .dir = name};
    try {
        if (auto matter = agents::ReadSkill(place, name)) {
            if (!matter->name.empty()) info.name = std::move(matter->name);
            info.description = std::move(matter->description);
            info.locales = std::move(matter->locales);
        }
    } catch (const base::Error& error) {
        base::log::Warning("Failed to parse skill front matter of {}: {}", name, error.what());
    }
    if (info.description.empty()) info.description = info.name;
    return info;
}

// A later folder's skill takes the place of one with the same name.
std::vector<SkillInfo> ListSkills(const Scope& scope, const fs::path& server, const fs::path& space) {
    std::vector<SkillInfo> list;
    for (std::size_t at = 0; at < scope.folders.size(); ++at) {
        const SkillFolder& place = scope.folders[at];
        std::vector<base::Folder::Entry> entries;
        try {
            entries = place.folder.List("").value_or(entries);
        } catch (const base::Error& error) {
            base::log::Warning("Failed to read skills directory {}: {}", place.path.native(), error.what());
        }
        for (const auto& entry : entries) {
            if (!entry.isFolder) continue;
            const fs::path path = place.path / entry.name;
            SkillInfo info = InfoOf(place, entry.name);
            info.path = path.lexically_relative(server).native() + "/";
            info.builtin = at == 0;
            info.scope = kScopes[at];
            if (at > 0) info.rel = path.lexically_relative(space);
            const auto earlier = std::ranges::find(list, entry.name, &SkillInfo::dir);
            if (earlier == list.end()) list.push_back(std::move(info));
            else *earlier = std::move(info);
        }
    }
    return list;
}

// The name of an uploaded Markdown file, or of the skill in it where the file's says nothing.
std::string NameOfMarkdown(const std::string& file, const std::string& title) {
    const std::string stem = fs::path(file).stem();
    const bool says_nothing = base::SameIgnoringCase(stem, "skill") || base::SameIgnoringCase(stem, "readme");
    const std::string name = says_nothing ? std::string() : agents::SanitizeSkillDirName(stem);
    return name.empty() ? agents::SlugSkillDirName(title) : name;
}

std::string NameOfArchive(const std::string& file) {
    const bool is_usual = file.ends_with(".zip") || file.ends_with(".ZIP");
    return agents::SanitizeSkillDirName(is_usual ? file.substr(0, file.size() - 4) : file);
}

void RefuseNoName(const std::string& name) {
    if (name.empty()) base::ThrowInvalid("Invalid skill name", base::OnPages("skills.no_folder"));
}

// The project's skills may not hide built-in ones.
void RefuseBuiltIn(const Scope& scope, const std::string& name) {
    if (!scope.card && Has(scope.BuiltIn(), name))
        base::ThrowInvalid("builtin skill cannot be overwritten", base::OnPages("skills.is_built_in"));
}

void EnsureAgentSkillEnabled(agents::Bundle& agents, const Scope& scope, const std::string& name) {
    if (!scope.card) return;
    std::vector<std::string> skills = agents::ParseJSONStringArray(scope.card->skills);
    if (std::ranges::find(skills, name) != skills.end()) return;
    skills.push_back(name);
    agents.cards.UpdateAgentSkills(scope.card->uid, skills);
}

// The agent keeps a general skill of the same name, which its own has hidden.
void DropAgentSkill(agents::Bundle& agents, const Scope& scope, const std::string& name) {
    if (!scope.card || std::ranges::any_of(scope.folders, [&](const auto& place) { return Has(place, name); })) return;
    std::vector<std::string> skills = agents::ParseJSONStringArray(scope.card->skills);
    if (std::erase(skills, name) != 0) agents.cards.UpdateAgentSkills(scope.card->uid, skills);
}

// The name of the folder into which the file went.
std::string Upload(const Scope& scope, const SentFile& sent) {
    const std::string file = base::Lower(sent.name);
    if (file.ends_with(".zip")) {
        const std::string name = NameOfArchive(sent.name);
        RefuseNoName(name);
        RefuseBuiltIn(scope, name);
        agents::UnzipSkill(sent.content, scope.Own().folder, name);
        return name;
    }
    if (!file.ends_with(".md") && !file.ends_with(".markdown"))
        base::ThrowInvalid("Only .zip or .md files are allowed");
    const std::string name = NameOfMarkdown(sent.name, agents::CheckSkillFrontMatter(sent.content).name);
    RefuseNoName(name);
    RefuseBuiltIn(scope, name);
    scope.Own().folder.Inner(name).Write(kSkillFile, sent.content, 0644);
    return name;
}

}  // namespace

void SkillApi::Register(Routes& routes) {
    routes.Get("/system/skills", Right::Read, [this](const Caller& caller, const AgentOfSkills& request) {
        const Scope scope = ScopeOf(agents_, caller, request.agentUid);
        const fs::path& server = agents_.places.ServerFolder();
        const auto list = ListSkills(scope, server, agents_.places.ProjectSpaceDir(caller.project));
        return Ok(json::Object{{"list", json::ToValue(list)},
                               {"path", scope.Own().path.lexically_relative(server).native() + "/"}});
    });

    routes.Get("/system/skill_md", Right::Read, [this](const Caller& caller, const SkillId& request) {
        if (settings_.isCloudQuenriftHost) throw base::Error(kPermissionDenied);
        const std::string name = agents::SanitizeSkillDirName(request.dir);
        if (name.empty()) base::ThrowInvalid("Skill directory is required");
        const std::string content = TextOf(ScopeOf(agents_, caller, request.agentUid), name);
        return Ok(WithVersion(json::Object{{"dir", name}, {"content", content}}, content));
    });

    RegisterChanges(routes);
}

void SkillApi::RegisterChanges(Routes& routes) {
    routes.Post(
        "/system/upload_skill", {Right::Write, Body::Files}, [this](const Caller& caller, const http::Request& form) {
            if (settings_.isCloudQuenriftHost) throw base::Error(kPermissionDenied);
            const SentFile sent = ReadSentFile(caller, form);
            std::string agent(sent.Field("agentUid"));
            if (agent.empty()) agent = form.query.Get("agentUid");
            const Scope scope = ScopeOf(agents_, caller, agent);
            const std::string name = Upload(scope, sent);
            EnsureAgentSkillEnabled(agents_, scope, name);
            return Ok(json::Object{{"success", true}, {"skillName", name}, {"message", "Skill uploaded successfully"}});
        });

    routes.Post(
        "/system/save_skill_md", Right::Write,
        [this](const Caller& caller, const SkillText& request, const VersionedSave& save) {
            if (settings_.isCloudQuenriftHost) throw base::Error(kPermissionDenied);
            if (base::Trim(request.content).empty()) base::ThrowInvalid("SKILL.md content is required");
            const std::string title = agents::CheckSkillFrontMatter(request.content).name;
            const bool edits = !base::Trim(request.dir).empty();
            const std::string name =
                edits ? agents::SanitizeSkillDirName(request.dir) : agents::SlugSkillDirName(title);
            RefuseNoName(name);
            const Scope scope = ScopeOf(agents_, caller, request.agentUid);
            const bool hides = !scope.card && Has(scope.BuiltIn(), name);
            if (edits && hides)
                throw base::Failure(kPermissionDenied, "builtin skill cannot be edited",
                                    base::OnPages("skills.is_built_in"));
            if (!edits && (hides || Has(scope.Own(), name)))
                base::ThrowInvalid("Skill directory already exists: " + name, base::OnPages("skills.taken"));

            const base::Folder folder = scope.Own().folder.Inner(name);
            json::Object answer = save.Replace(
                fmt::format("skill/{}/{}/{}", caller.project, scope.card ? scope.card->uid : "", name), request.content,
                [&] { return TextOf(scope, name); }, [&] { folder.Write(kSkillFile, request.content, 0644); });
            std::vector<agents::SkillFile> files = request.files;
            std::erase_if(files,
                          [](const auto& file) { return base::SameIgnoringCase(base::Trim(file.path), kSkillFile); });
            const std::vector<std::string> rejected = agents::WriteSkillFiles(folder, files);
            EnsureAgentSkillEnabled(agents_, scope, name);
            answer.insert(
                {{"success", true}, {"dir", name}, {"skillName", name}, {"message", "Skill saved successfully"}});
            if (caller.IsAgent()) answer.emplace("currentVersion", VersionOf(request.content));
            if (!rejected.empty()) answer.emplace("rejected", json::ToValue(rejected));
            return Ok(answer);
        });

    routes.Post("/system/delete_skill", Right::Write, [this](const Caller& caller, const SkillId& request) {
        if (settings_.isCloudQuenriftHost) throw base::Error(kPermissionDenied);
        if (request.dir.empty()) base::ThrowInvalid("Skill directory is required");
        if (!agents::IsSkillDirName(request.dir)) base::ThrowInvalid("Invalid skill directory");
        const Scope scope = ScopeOf(agents_, caller, request.agentUid);
        if (!Has(scope.Own(), request.dir)) {
            if (Has(scope.BuiltIn(), request.dir))
                throw base::Failure(kPermissionDenied, "builtin skill cannot be deleted",
                                    base::OnPages("skills.is_built_in"));
            base::ThrowInvalid("Skill not found", base::OnPages("error.not_exist"));
        }
        scope.Own().folder.RemoveAll(request.dir);
        DropAgentSkill(agents_, scope, request.dir);
        return Ok(json::Object{{"success", true}, {"message", "Skill deleted successfully"}});
    });
}

}  // namespace api
