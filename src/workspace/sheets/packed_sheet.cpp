/*
 * Writes a sheet as one string of bytes and reads it back. The names of other sheets come first,
 * then the ends of the formulas, each list behind its count, and then the rows up to the end of
 * the bytes, each with its line and its number of cells. PackSheet and UnpackSheet must keep the
 * same order, since nothing in the bytes says what comes next. The separator of a CSV file isn't
 * carried over.
 */
#include "workspace/sheets/packed_sheet.h"

#include <cstdint>
#include <cstring>

#include "workspace/sheets/workbook_failure.h"

namespace workspace {
namespace {

class Packer {
public:
    explicit Packer(std::size_t max_bytes) : max_bytes_(max_bytes) {}

    // Four bytes in the machine's own order, so both sides must agree on it, and the number must
    // fit into 32 bits.
    void Add(std::size_t number) {
        const auto written = static_cast<std::uint32_t>(number);
        Append({reinterpret_cast<const char*>(&written), sizeof written});
    }
    void Add(std::string_view text) {
        Add(text.size());
        Append(text);
    }
    // Its size leaves a bit to tell them apart.
    void AddCell(std::string_view text, bool is_value) {
        // The value "5" has the size 2 * 1 + 1 = 3, from which MoveCellTo gets the length 3 / 2 =
        // 1 and the mark 3 % 2 = 1.
        Add(2 * text.size() + (is_value ? 1 : 0));
        Append(text);
    }

    std::string packed;

private:
    void Append(std::string_view bytes) {
        // Checked before the string grows. Exactly `max_bytes_` is still allowed.
        if (packed.size() + bytes.size() > max_bytes_)
            base::ThrowInternal(fmt::format("the workbook unpacks to more than {} MB", max_bytes_ >> 20),
                                base::OnPages("data_import.too_much"));
        packed += bytes;
    }

    const std::size_t max_bytes_;
};

class Unpacker {
public:
    explicit Unpacker(std::string_view packed) : rest_(packed) {}

    bool HasMore() const { return !rest_.empty(); }
    std::size_t Number() {
        std::uint32_t number = 0;
        // Copied, since texts of any length stand in between and a number may begin at any
        // address.
        std::memcpy(&number, Take(sizeof number).data(), sizeof number);
        return number;
    }
    std::string_view Text() { return Take(Number()); }
    void MoveCellTo(Sheet& sheet) {
        const std::size_t size = Number();
        sheet.AddCell(Take(size / 2), size % 2 == 1);
    }

private:
    std::string_view Take(std::size_t size) {
        // All reading comes through here, so a size that is too large throws before anything is
        // taken.
        if (size > rest_.size()) RefuseWorkbook("the file is damaged");
        const std::string_view taken = rest_.substr(0, size);
        rest_.remove_prefix(size);
        return taken;
    }

    std::string_view rest_;
};

}  // namespace

std::string PackSheet(const Sheet& sheet, std::size_t max_bytes) {
    Packer packer(max_bytes);
    packer.Add(sheet.others.size());
    for (const std::string& name : sheet.others) packer.Add(name);
    packer.Add(sheet.formulaEnds.size());
    for (const std::size_t end : sheet.formulaEnds) packer.Add(end);
    for (std::size_t row = 0; row < sheet.Rows(); ++row) {
        packer.Add(sheet.Line(row));
        packer.Add(sheet.Cells(row));
        for (std::size_t cell = 0; cell < sheet.Cells(row); ++cell)
            packer.AddCell(sheet.Cell(row, cell), sheet.IsValue(row, cell));
    }
    return std::move(packer.packed);
}

Sheet UnpackSheet(std::string_view packed) {
    Unpacker unpacker(packed);
    Sheet sheet(packed.size());
    // A wrong count can't keep this running: each turn takes at least four bytes, and Take throws
    // when they run out.
    for (std::size_t others = unpacker.Number(); others > 0; --others) sheet.others.emplace_back(unpacker.Text());
    for (std::size_t columns = unpacker.Number(); columns > 0; --columns)
        sheet.formulaEnds.push_back(unpacker.Number());
    while (unpacker.HasMore()) {
        const std::size_t line = unpacker.Number();
        for (std::size_t cells = unpacker.Number(); cells > 0; --cells) unpacker.MoveCellTo(sheet);
        sheet.EndRow(line);
    }
    return sheet;
}

}  // namespace workspace
