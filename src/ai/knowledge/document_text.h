#pragma once

#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace ai {

// The text of a document that somebody has uploaded: a PDF, a DOCX, a workbook or a plain text, whatever its name says.
// It may be hostile, so a worker process reads it within limits. Throws Error, for people to read, when it holds none.
std::string ReadDocument(const std::string& name, std::string_view content, const std::stop_token& stop);

// The same for one whose format its name tells: the text of each page of a PDF, and the XML in which a DOCX is stored.
std::vector<std::string> ReadPdfPages(std::string_view content, const std::stop_token& stop);
std::string ReadDocxMarkup(std::string_view content, const std::stop_token& stop);

// Never returns when the arguments start this process as the worker. Call it first in main.
void ServeAsDocumentReader(std::span<const char* const> arguments);

}  // namespace ai
