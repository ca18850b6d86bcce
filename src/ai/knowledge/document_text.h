#pragma once

#include <condition_variable>
#include <mutex>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "ai/knowledge/tables.h"

namespace workspace {
class Sheet;
}

namespace ai {

// Gives the texts of documents that people have uploaded. They may be hostile, so worker processes read them within
// limits, and only a few at a time: further ones wait for their turn. Everything throws Error, for people to read.
class DocumentReader {
public:
    // Of a PDF, a DOCX, a workbook or a plain text, whatever its name says. Throws when it holds none. What is struck
    // out stands as "~~so~~".
    std::string Read(const std::string& name, std::string_view content, const std::stop_token& stop);
    // The same as it counts for its readers: without hidden columns and sheets, and what is struck out, and with the
    // rows of its tables.
    TextWithTables ReadShown(const std::string& name, std::string_view content, const std::stop_token& stop);

    // The text of each page.
    std::vector<std::string> ReadPdfPages(std::string_view content, const std::stop_token& stop);

    // The rows of a file, as workspace::ReadSheet gives them.
    workspace::Sheet ReadSheet(const std::string& name, std::string_view content, const std::stop_token& stop);

private:
    TextWithTables ReadAs(std::string_view wanted, const std::string& name, std::string_view content,
                          const std::stop_token& stop);
    std::string Ask(std::string_view wanted, std::string_view name, std::string_view content,
                    const std::stop_token& stop);
    void WaitForTurn(const std::stop_token& stop);
    void EndTurn();

    std::mutex mutex_;
    std::condition_variable_any ended_;
    int reading_ = 0;
};

// Never returns when the arguments start this process as the worker. Call it first in main.
void ServeAsDocumentReader(std::span<const char* const> arguments);

}  // namespace ai
