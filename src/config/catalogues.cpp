/*
 * Reads the embedded ini files into one map of texts for each language, and looks texts up there
 * with English as the fallback. The language is the first folder of a file's path, so the files of
 * one folder share a map.
 */
#include "config/catalogues.h"

#include "base/embedded.h"
#include "config/ini.h"

std::span<const base::EmbeddedFile> LocaleFiles();

namespace config {

Catalogues::Catalogues() {
    for (const auto& file : LocaleFiles()) {
        const auto language = file.path.substr(0, file.path.find('/'));  // of "de/editor.ini"
        auto& texts = texts_[std::string(language)];
        ForEachIniLine(file.bytes, [&](std::string_view section, std::string_view key, std::string_view text) {
            // "save" in section [editor] becomes "editor.save". With emplace, the first of two
            // equal keys stays.
            texts.emplace(section.empty() ? std::string(key) : std::string(section).append(".").append(key), text);
        });
    }
}

std::string_view Catalogues::Text(std::string_view language, std::string_view key) const {
    for (const std::string_view from : {language, std::string_view("en")}) {
        const auto texts = texts_.find(from);
        if (texts == texts_.end()) continue;
        if (const auto text = texts->second.find(key); text != texts->second.end()) return text->second;
    }
    // The view is the caller's own key here, and is valid only as long as that is.
    return key;
}

std::string Catalogues::Text(std::string_view language, std::string_view key, std::string_view value) const {
    std::string text(Text(language, key));
    // Only the first "%s" is replaced.
    if (const auto place = text.find("%s"); place != std::string::npos) text.replace(place, 2, value);
    return text;
}

bool Catalogues::Has(std::string_view language) const { return texts_.find(language) != texts_.end(); }

std::vector<std::string> Catalogues::InAllLanguages(std::string_view key) const {
    std::vector<std::string> all;
    for (const auto& [language, texts] : texts_) all.emplace_back(Text(language, key));
    return all;
}

}  // namespace config
