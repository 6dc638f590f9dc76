// Converts the rows of an imported table to object changes.
#pragma once

#include "common/pbx/admin/import_export/csv.h"
#include "common/pbx/admin/object_change.h"

namespace tarv_os {

// A row whose first field begins with '&' names the columns of the rows after it, with defaults for
// empty fields: "&cn;&e164;&node=north". Spreadsheets quote all texts, so a quoted first field
// starts such a row only if it is a known column; otherwise it is the name of an object. After a
// row ";dect;GATEWAY" come the handsets of that DECT gateway.
class table_rows {
public:
    table_rows(pbx_api& pbx, const admin_rights& rights);

    std::optional<pbx_object_update> read(std::string_view text); // none if the row isn't an object
    static bool is_header(std::string_view text);                 // true if the row names columns

private:
    struct column {
        std::string name;
        std::string absent;      // default for an empty field
        bool keeps_none = false; // an existing object without a value doesn't get the default
    };

    void name_columns(const std::vector<std::string>& row);
    void set(pbx_object_update& update, const std::string& name, const std::string& value) const;
    static bool is_unchanged(const user_record* before, const column& column,
                             const std::string& value);
    void add_handset(pbx_object_update& update, const std::vector<std::string>& row) const;

    pbx_api& pbx_;
    std::vector<column> columns_;
    std::string gateway_;
};

} // namespace tarv_os
