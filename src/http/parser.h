/*
 * Declares the parser that a connection feeds with received bytes. While the request arrives, the
 * const questions tell what is known so far; when it is complete, the request and its share of the
 * body budget are moved out. A failed parse is explained by StatusOf. One parser serves one
 * request, since flags and limits are never reset.
 */
#pragma once

#include <boost/beast/http/basic_parser.hpp>

#include <string>

#include "http/bodies/body_budget.h"
#include "http/server.h"

namespace http {

// Reads one request from the bytes of a connection straight into our own record.
class Parser final : public boost::beast::http::basic_parser<true> {
public:
    Parser(const Settings& settings, BodyBudget& budget);

    // Moves the record away, so ask Head, BodySize and HasLargeBody before.
    Request Take() { return std::move(request_); }
    BodyBudget::Share TakeShare() { return std::move(share_); }
    std::size_t BodySize() const { return request_.body.size(); }
    // An announced length counts before its bytes are here; a chunked body counts by what has
    // arrived.
    bool HasLargeBody() const { return content_length().value_or(BodySize()) > settings_.smallBodyLimit; }
    const Request& Head() const { return request_; }
    bool ExpectsContinue() const { return expects_continue_; }
    bool IsHttp11() const { return http11_; }

    // The status that tells the client what was wrong.
    int StatusOf(const boost::system::error_code& error) const;

private:
    using Verb = boost::beast::http::verb;
    using Field = boost::beast::http::field;
    using View = boost::beast::string_view;
    using Code = boost::beast::error_code;
    using Outcome = BodyBudget::Share::Outcome;

    void on_request_impl(Verb verb, View method, View target, int version, Code& error) override;
    void on_field_impl(Field field, View name, View value, Code& error) override;
    void on_header_impl(Code& error) override;
    void on_body_init_impl(const boost::optional<std::uint64_t>& length, Code& error) override;
    std::size_t on_body_impl(View piece, Code& error) override;
    std::size_t on_chunk_body_impl(std::uint64_t remain, View piece, Code& error) override;
    void on_chunk_header_impl(std::uint64_t size, View extensions, Code& error) override;
    void on_finish_impl(Code& error) override;
    void on_response_impl(int status, View reason, int version, Code& error) override;

    bool SetTarget(std::string_view target);
    bool AllowsBodyOf(std::uint64_t size);
    std::size_t Append(View piece, Code& error);
    void Refuse(int status, Code& error);
    void Refuse(Outcome outcome, Code& error);

    // Only a reference: the settings must outlive the parser.
    const Settings& settings_;
    BodyBudget::Share share_;
    Request request_;
    // What the fields may still take, trailer fields included.
    std::size_t header_room_;
    bool has_host_ = false;
    bool http11_ = false;
    bool expects_continue_ = false;
    bool in_header_ = true;
    bool large_body_allowed_ = false;
    // 0 means that no hook of ours has refused.
    int refusal_ = 0;
};

}  // namespace http
