#include "nodes/html/html_encoding.h"

#include <iconv.h>
#include <re2/re2.h>

#include <cerrno>
#include <memory>
#include <optional>

#include "base/utf8.h"
#include "base/values.h"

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

// The encoding that the server declares, else the one that the page declares, else the default.
std::string EncodingOf(const http::Response& response) {
    static const re2::RE2 kNamed(R"((?i)charset\s*=\s*["']?([\w.:-]+))", re2::RE2::Latin1);
    static const re2::RE2 kMeta("(?i)<meta[^>]*" + kNamed.pattern(), re2::RE2::Latin1);
    const std::string_view body = response.body;
    if (body.starts_with(kUtf8Mark)) return "utf-8";
    if (body.starts_with("\xFF\xFE") || body.starts_with("\xFE\xFF")) return "utf-16";
    std::string name;
    if (!re2::RE2::PartialMatch(response.headers.Get("Content-Type"), kNamed, &name) &&
        !re2::RE2::PartialMatch(body.substr(0, 4096), kMeta, &name))
        return "utf-8";
    name = base::Lower(name);
    for (const auto& [named, meant] : kSupersets)
        if (name == named) return std::string(meant);
    return name;
}

// Nothing when the encoding is unknown.
std::optional<std::string> Convert(std::string_view bytes, const std::string& encoding) {
    const iconv_t converter = iconv_open("UTF-8", encoding.c_str());
    if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
    const std::unique_ptr<void, int (*)(iconv_t)> owner(converter, iconv_close);
    std::string text;
    char* next = const_cast<char*>(bytes.data());
    for (std::size_t left = bytes.size(); left > 0;) {
        char piece[4096];
        char* end = piece;
        std::size_t room = sizeof piece;
        const bool stumbles = iconv(converter, &next, &left, &end, &room) == std::size_t(-1) && errno != E2BIG;
        text.append(piece, end);
        if (!stumbles || left == 0) continue;
        text += base::kReplacement;
        ++next;
        --left;
    }
    return text;
}

}  // namespace

std::string PageText(const http::Response& response) {
    const std::string encoding = EncodingOf(response);
    auto converted = encoding == "utf-8" ? std::nullopt : Convert(response.body, encoding);
    std::string text = converted ? std::move(*converted) : base::ToUtf8(response.body);
    if (text.starts_with(kUtf8Mark)) text.erase(0, kUtf8Mark.size());
    std::erase(text, '\0');
    return text;
}

}  // namespace nodes
