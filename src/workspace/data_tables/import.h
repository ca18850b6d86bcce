#pragma once

namespace workspace {

class OpenDataTable;
class Sheet;

// Adds the rows of a file to a table, or puts them in the place of its rows. The file's first row names the columns;
// those that the table lacks are added, with types that follow from their cells.
void ImportDataTableRows(OpenDataTable& table, const Sheet& sheet, bool overwrite);

}  // namespace workspace
