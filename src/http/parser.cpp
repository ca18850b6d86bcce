/*
 * Fills a Request from the events of Beast's parser, which come in a fixed order: request line,
 * fields, end of header, body pieces, finish. Each hook checks its part and reports a refusal as
 * an error, which ends the parsing; StatusOf later turns that error into the HTTP status. Body
 * bytes are charged to the shared budget while they arrive and once more, as a whole, at the
 * finish.
 */
#include "http/parser.h"

#include <boost/beast/core/string.hpp>
#include <boost/beast/http/error.hpp>

#include <algorithm>

namespace http {

namespace {

using Error = boost::beast::http::error;

}  // namespace

Parser::Parser(const Settings& settings, BodyBudget& budget)
    : settings_(settings), share_(budget), header_room_(settings.headerLimit) {
    header_limit(static_cast<std::uint32_t>(settings.headerLimit));
    body_limit(settings.bodyLimit);
}

// A refusal by our own hooks goes first: Refuse reports each of them as bad_value, so without this
// check a 417 or 503 would come out as 400.
int Parser::StatusOf(const Code& error) const {
    if (refusal_ != 0) return refusal_;
    if (error == Error::header_limit) return 431;
    if (error == Error::body_limit) return 413;
    if (error == Error::bad_version) return 505;
    return 400;
}

void Parser::Refuse(int status, Code& error) {
    refusal_ = status;
    error = Error::bad_value;
}

void Parser::Refuse(Outcome outcome, Code& error) { Refuse(outcome == Outcome::BudgetInUse ? 503 : 413, error); }

// The method is kept as text, so one that Beast has no verb for, such as BREW, still reaches the
// handler.
void Parser::on_request_impl(Verb, View method, View target, int version, Code& error) {
    http11_ = version == 11;
    request_.method = method;
    if (!SetTarget(target)) Refuse(400, error);
}

bool Parser::SetTarget(std::string_view target) {
    if (target != "*" && !target.starts_with('/')) {
        // The form that proxies use: http://host/path.
        const auto host = target.find("://");
        if (host == std::string_view::npos) return false;
        const auto path = target.find_first_of("/?", host + 3);
        target = path == std::string_view::npos ? std::string_view{} : target.substr(path);
    }
    const auto question = target.find('?');
    request_.rawPath = target.substr(0, question);
    if (request_.rawPath.empty()) request_.rawPath = "/";
    if (question != std::string_view::npos) {
        request_.rawQuery = target.substr(question + 1);
        request_.query = Parameters::Parse(request_.rawQuery);
    }
    // Decoded only after the split at the question mark, so an encoded %3F stays part of the path.
    auto path = DecodePercent(request_.rawPath);
    if (!path) return false;
    request_.path = std::move(*path);
    return true;
}

void Parser::on_field_impl(Field field, View name, View value, Code& error) {
    // The underlying parser limits only what it sees at once; a header that comes in small pieces is counted here.
    const std::size_t size = name.size() + value.size() + 4;
    // The 4 stands for the colon, the space and the line end: "Host: here" takes 12 bytes. The
    // check comes before the subtraction, which would wrap around below zero.
    if (size > header_room_) {
        error = Error::header_limit;
        return;
    }
    header_room_ -= size;
    if (!in_header_) return;  // trailer fields of a chunked body are ignored
    if (field == Field::host) {
        has_host_ = true;
    } else if (field == Field::expect) {
        expects_continue_ = boost::beast::iequals(value, "100-continue");
        if (!expects_continue_) Refuse(417, error);
    } else if (field == Field::transfer_encoding && !boost::beast::iequals(value, "chunked")) {
        // Anything else would leave us guessing where the body ends.
        Refuse(501, error);
    }
    request_.headers.Add(name, value);
}

// A chunked body has no length yet and passes here as 0; Append checks it as it grows.
void Parser::on_header_impl(Code& error) {
    in_header_ = false;
    if (http11_ && !has_host_) Refuse(400, error);
    else if (!AllowsBodyOf(content_length().value_or(0))) Refuse(413, error);
}

void Parser::on_body_init_impl(const boost::optional<std::uint64_t>& length, Code&) {
    // Memory follows what has arrived, not what a client announces.
    if (length) request_.body.reserve(std::min<std::uint64_t>(*length, settings_.smallBodyLimit));
}

// A yes is remembered, so the callbacks aren't asked again for each later piece. They see the head
// with all its fields, because the first call comes from on_header_impl.
bool Parser::AllowsBodyOf(std::uint64_t size) {
    if (size <= settings_.smallBodyLimit || large_body_allowed_) return true;
    large_body_allowed_ = !settings_.allowsLargeBody || settings_.allowsLargeBody(request_);
    if (settings_.readsInPlace && settings_.readsInPlace(request_)) share_.CountBytesOnly();
    return large_body_allowed_;
}

std::size_t Parser::Append(View piece, Code& error) {
    // A large body gets its whole room at once: growing would copy it, and need memory for both. Room takes no memory
    // until bytes arrive.
    std::string& body = request_.body;
    if (body.size() + piece.size() > body.capacity() && content_length())
        body.reserve(std::min<std::uint64_t>(*content_length(), settings_.bodyLimit));
    body.append(piece.data(), piece.size());
    const Outcome outcome = AllowsBodyOf(BodySize()) ? share_.Cover(body, false) : Outcome::ExceedsBudget;
    if (outcome != Outcome::Granted) Refuse(outcome, error);
    return piece.size();
}

std::size_t Parser::on_body_impl(View piece, Code& error) { return Append(piece, error); }
std::size_t Parser::on_chunk_body_impl(std::uint64_t, View piece, Code& error) { return Append(piece, error); }
void Parser::on_chunk_header_impl(std::uint64_t, View, Code&) {}
// Even a body that fitted piece by piece can be refused here, before a handler sees the request.
void Parser::on_finish_impl(Code& error) {
    if (const Outcome outcome = share_.Cover(request_.body, true); outcome != Outcome::Granted) Refuse(outcome, error);
}
void Parser::on_response_impl(int, View, int, Code&) {}

}  // namespace http
