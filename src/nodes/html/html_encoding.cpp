#include "nodes/html/html_encoding.h"

#include <re2/re2.h>

#include <optional>

#include "base/text/encoding.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace nodes {
namespace {

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

// Pages that declare the first encoding are read in the second, a superset, as browsers do.
constexpr std::pair<std::string_view, std::string_view> kSupersets[] = {
    {"iso-8859-1", "windows-1252"},
    {"latin1", "windows-1252"},
    {"us-ascii", "windows-1252"},
    {"gb2312", "gb18030"},
    {"gbk", "gb18030"},
    {"shift_jis", "cp932"},
    {"euc-kr", "cp949"},
};

// The encoding that the server declares, else the one that a page declares, else the default.
std::string EncodingOf(const http::Response& response, bool is_page) {
    static const re2::RE2 kNamed(R"((?i)charset\s*=\s*["']?([\w.:-]+))", re2::RE2::Latin1);
    static const re2::RE2 kMeta("(?i)<meta[^>]*" + kNamed.pattern(), re2::RE2::Latin1);
    const std::string_view body = response.body;
    if (body.starts_with(kUtf8Mark)) return "utf-8";
    if (body.starts_with("\xFF\xFE") || body.starts_with("\xFE\xFF")) return "utf-16";
    std::string name;
    if (!re2::RE2::PartialMatch(response.headers.Get("Content-Type"), kNamed, &name) &&
        !(is_page && re2::RE2::PartialMatch(body.substr(0, 4096), kMeta, &name)))
        return "utf-8";
    name = base::Lower(name);
    for (const auto& [named, meant] : kSupersets)
        if (name == named) return std::string(meant);
    return name;
}

std::string InUtf8(const std::string& body, const std::string& encoding) {
    auto converted = encoding == "utf-8" ? std::nullopt : base::Decode(body, encoding);
    std::string text = converted ? std::move(*converted) : base::ToUtf8(body);
    if (text.starts_with(kUtf8Mark)) text.erase(0, kUtf8Mark.size());
    return text;
}

}  // namespace

std::string PageText(const http::Response& response) {
    std::string text = InUtf8(response.body, EncodingOf(response, true));
    std::erase(text, '\0');
    return text;
}

std::string AnswerText(const http::Response& response) { return InUtf8(response.body, EncodingOf(response, false)); }

}  // namespace nodes
