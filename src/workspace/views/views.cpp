/*
 * Fills Mustache templates with JSON values to make mails and pages. Fill turns the values into
 * the library's data, then renders the text that Read finds: a file in the folder if there is one,
 * else the template built into the program.
 */
#include "workspace/views/views.h"

#include <algorithm>
#include <kainjow/mustache.hpp>
#include <optional>
#include <span>
#include <stdexcept>

#include "base/embedded.h"
#include "base/error.h"
#include "base/files/files.h"
#include "base/log/log.h"

// The templates beside this source.
std::span<const base::EmbeddedFile> ViewFiles();

namespace workspace {
namespace {

using kainjow::mustache::data;
using kainjow::mustache::mustache;

// Declared ahead because the two overloads call each other for nested values.
data ToData(const json::Object& values);

data ToData(const json::Value& value) {
    if (value.is_object()) return ToData(value.get_object());
    if (!value.is_array()) return data(std::string(value.as_string()));
    data list(data::type::list);
    for (const json::Value& element : value.get_array()) list << ToData(element);
    return list;
}

data ToData(const json::Object& values) {
    data object(data::type::object);
    // An empty text is left out, so "{{^Name}}" shows its part. This concerns members of objects;
    // an empty text in a list stays.
    for (const auto& [name, value] : values)
        if (!value.is_string() || !value.get_string().empty()) object.set(std::string(name), ToData(value));
    return object;
}

std::string BuiltIn(std::string_view name) {
    const auto files = ViewFiles();
    const auto file = std::ranges::find(files, name, &base::EmbeddedFile::path);
    if (file == files.end()) throw std::logic_error("there is no view " + std::string(name));
    return std::string(file->bytes);
}

}  // namespace

std::string Views::Fill(std::string_view name, const json::Object& values) const {
    data filled = ToData(values);
    // "{{>page_style.tpl}}" includes it.
    filled.set("page_style.tpl", kainjow::mustache::partial([this] { return Read("page_style.tpl"); }));
    mustache view(Read(name));
    // A replaced template that doesn't parse must not stop a mail or page, so the built-in one
    // takes over.
    if (!view.is_valid()) {
        base::log::Error("{} can't be used: {}", (folder_ / name).string(), view.error_message());
        view = mustache(BuiltIn(name));
    }
    return view.render(filled);
}

std::string Views::Read(std::string_view name) const {
    try {
        // No file and a failed read both end at the built-in template; only the failure is logged.
        if (auto own = base::ReadFile(folder_ / name)) return *std::move(own);
    } catch (const base::Error& error) {
        base::log::Error("{}: {}", error.what(), error.Cause());
    }
    return BuiltIn(name);
}

}  // namespace workspace
