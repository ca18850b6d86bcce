#include "workspace/data_tables/sheet.h"

#include "base/reason.h"
#include "base/text/values.h"

namespace workspace {

Sheet ReadSheet(std::string_view filename, std::string_view content) {
    const std::string name = base::Lower(filename);
    if (name.ends_with(".csv")) return ReadCsv(content);
    if (name.ends_with(".xlsx")) return ReadXlsx(content);
    base::ThrowInvalid("unsupported file format", base::OnPages("data_import.wrong_kind"));
}

}  // namespace workspace
