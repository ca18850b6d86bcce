/*
 * Finds the skills in a list of folders and describes them for a model's prompt. A skill is either
 * a subfolder with a SKILL.md or a single Markdown, YAML or JSON file. Each folder is loaded entry
 * by entry and merged into one list, in which later skills replace earlier ones of the same name
 * or file name. The prompt holds only descriptions and paths; the instructions stay in the files
 * until a model reads them.
 */
#include "agents/skills/skills.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/error.h"
#include "base/log/log.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kIntroduction =
    "Each skill is a file with full instructions. When a skill's description covers the request, read the file at its "
    "path before you begin, and follow it. The tool read opens it and the files beside it, also outside the working "
    "directory. Read only that skill and the files that it refers you to: no second one to compare.\n\n";

// Every turn of every agent that has the skill pays for its description.
constexpr std::size_t kMaxDescription = 2000;

// Falls back on the id when there is no name. If both are empty, LoadDir leaves the skill out.
Skill Make(SkillFrontMatter matter, std::string file_name, fs::path path) {
    return {.name = matter.name.empty() ? std::move(matter.id) : std::move(matter.name),
            .description = std::move(matter.description),
            .tags = std::move(matter.tags),
            .locales = std::move(matter.locales),
            .fileName = std::move(file_name),
            .filePath = std::move(path)};
}

// Nothing when the entry is no skill.
std::optional<Skill> Load(const SkillFolder& place, const base::Folder::Entry& entry) {
    // The file name is the entry's in both cases, but the path differs: a folder "goal" gets
    // "goal/SKILL.md", a file "goal.md" just "goal.md". Skill::IsNamedIn tells the two apart by
    // this.
    if (entry.isFolder) {
        auto matter = ReadSkill(place, entry.name);
        if (!matter) return std::nullopt;
        return Make(*std::move(matter), entry.name, place.path / entry.name / kSkillFile);
    }
    const std::string ending = base::Lower(fs::path(entry.name).extension().native());
    const bool is_markdown = ending == ".md" || ending == ".markdown";
    // JSON is YAML, too.
    if (!is_markdown && ending != ".yaml" && ending != ".yml" && ending != ".json") return std::nullopt;
    const auto content = place.folder.Read(entry.name);
    if (!content) return std::nullopt;
    return Make(is_markdown ? ParseSkillFrontMatter(content->bytes) : ParseSkillYaml(content->bytes), entry.name,
                place.path / entry.name);
}

std::vector<Skill> LoadDir(const SkillFolder& place) {
    std::vector<Skill> skills;
    // The try covers a single entry, so a broken skill is logged and the others still load. A
    // folder that can't be listed because it isn't there counts as empty.
    for (const auto& entry : place.folder.List("").value_or(std::vector<base::Folder::Entry>())) try {
            if (auto skill = Load(place, entry); skill && !skill->name.empty()) skills.push_back(*std::move(skill));
        } catch (const base::Error& error) {
            base::log::Warning("failed to load skill from {}: {}", (place.path / entry.name).native(), error.what());
        }
    return skills;
}

}  // namespace

bool Skill::IsNamedIn(const std::vector<std::string>& names) const {
    // A skill in the file "goal.md" answers to "goal.md" and "goal". For one in a folder the path
    // ends in SKILL.md, so the folder's name is used whole: "v1.2" must not be cut to "v1".
    const std::string stem = filePath.filename() == fileName ? filePath.stem().native() : fileName;
    return std::ranges::any_of(names, [&](const std::string& name) { return name == fileName || name == stem; });
}

// Nothing when there is no SKILL.md. An error in its front matter goes on to the caller, while one
// in the translations is only logged, since the skill works without them.
std::optional<SkillFrontMatter> ReadSkill(const SkillFolder& place, const std::string& name) {
    const auto content = place.folder.Read(fs::path(name) / kSkillFile);
    if (!content) return std::nullopt;
    SkillFrontMatter matter = ParseSkillFrontMatter(content->bytes);
    // In a file of their own, models don't read them with each task.
    const fs::path texts = fs::path(name) / "locales.yaml";
    try {
        // Replaces the locales of the front matter as a whole, without merging. If reading or
        // parsing throws, those stay.
        if (const auto locales = place.folder.Read(texts)) matter.locales = ParseSkillYaml(locales->bytes).locales;
    } catch (const base::Error& error) {
        base::log::Warning("Failed to read {}: {}", (place.path / texts).native(), error.what());
    }
    return matter;
}

std::vector<Skill> GetSkills(const std::vector<SkillFolder>& folders) {
    std::vector<Skill> skills;
    for (const SkillFolder& place : folders)
        for (Skill& skill : LoadDir(place)) {
            // One skill can push out two, one with its name and another with its file name. As the
            // new one is added at the end, a replaced skill also loses its place in the order. So
            // the last folder in `folders` has the final say.
            std::erase_if(skills, [&](const Skill& earlier) {
                return earlier.name == skill.name || earlier.fileName == skill.fileName;
            });
            skills.push_back(std::move(skill));
        }
    return skills;
}

std::string GenerateSkillDescriptionPrompt(const std::vector<Skill>& skills) {
    // Without skills the introduction would announce a list that doesn't follow.
    if (skills.empty()) return {};
    std::string prompt(kIntroduction);
    int number = 0;
    for (const Skill& skill : skills) {
        prompt += fmt::format("- **Skill {}: {}**\n", ++number, skill.name);
        // The description is cut only here; the Skill itself keeps its full text.
        if (!skill.description.empty())
            prompt += fmt::format("  Description: {}\n", base::FirstCharacters(skill.description, kMaxDescription));
        prompt += fmt::format("  Path: `{}`\n", skill.filePath.native());
        if (!skill.tags.empty()) prompt += fmt::format("  Tags: {}\n", fmt::join(skill.tags, ", "));
        prompt += "\n";
    }
    return prompt;
}

}  // namespace agents
