#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files/file.h"

namespace http {

// Header fields in their order; names match regardless of case.
class Headers {
public:
    std::string_view Get(std::string_view name) const;  // the first one, or ""
    std::vector<std::string_view> All(std::string_view name) const;
    void Add(std::string name, std::string value) { fields_.emplace_back(std::move(name), std::move(value)); }
    void Set(std::string name, std::string value);
    const std::vector<std::pair<std::string, std::string>>& Fields() const { return fields_; }

private:
    std::vector<std::pair<std::string, std::string>> fields_;
};

// Names with their values, decoded: a query or a form body. Pairs that can't be decoded or hold ";" are dropped.
class Parameters {
public:
    static Parameters Parse(std::string_view encoded);
    std::string_view Get(std::string_view name) const;  // the first one, or ""
    const std::vector<std::pair<std::string, std::string>>& All() const { return pairs_; }

private:
    std::vector<std::pair<std::string, std::string>> pairs_;
};

struct Request {
    std::string method;
    std::string rawPath;  // as sent, without the query
    std::string path;     // percent escapes resolved once, otherwise untouched; routing and tests use this one
    std::string rawQuery;
    Parameters query;
    Headers headers;
    std::string body;
    std::string peer;  // the other end's address without port; ::ffff:a.b.c.d as a.b.c.d
    int peerPort = 0;
    bool tls = false;

    std::string_view Cookie(std::string_view name) const;
};

// The bytes of an open file: as many as it had when it was opened.
struct FileBody {
    base::File file;
    std::uint64_t size = 0;
};

struct Response {
    int status = 200;
    Headers headers;
    std::string body;
    // Bytes that live as long as the process (built-in files) are sent without a copy instead of `body`.
    std::optional<std::string_view> constant;
    // Sent instead of `body` in pieces, each of which is read when the client has taken the one before.
    std::shared_ptr<const FileBody> file;
};

// Servers and people write the names of headers as they like: "content-type" becomes "Content-Type".
std::string CanonicalName(std::string name);

// nullopt for a broken escape or a zero byte.
std::optional<std::string> DecodePercent(std::string_view text, bool plus_is_space = false);
// Escapes everything but unreserved characters, for one path segment or query component.
std::string EncodePercent(std::string_view text);

}  // namespace http
