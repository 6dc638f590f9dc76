// The rows of an imported table as changes of objects.
#pragma once

#include "common/pbx/admin/object_change.h"
#include "common/pbx/admin/transfer/csv.h"

namespace tarv_os {

// A row whose first field begins with '&' names the columns for those behind it, with what an empty
// field stands for: "&cn;&e164;&node=north". Spreadsheets put all texts in quotes, so there the
// name of a column counts too, and any other is that of an object. A row that reads ";dect;GATEWAY"
// announces the handsets of a DECT gateway.
class table_rows {
public:
    table_rows(pbx_api& pbx, const admin_rights& rights);

    std::optional<pbx_object_update> take(std::string_view text); // of a row; none: it is no object

private:
    struct column {
        std::string name;
        std::string absent; // what an empty field stands for
    };

    static bool is_header(std::string_view text);
    void name_columns(const std::vector<std::string>& row);
    void set(pbx_object_update& update, const std::string& name, const std::string& value) const;
    static bool keeps(const user_record* before, const column& column, const std::string& value);
    void add_handset(pbx_object_update& update, const std::vector<std::string>& row) const;

    pbx_api& pbx_;
    std::vector<column> columns_;
    std::string gateway_;
};

} // namespace tarv_os
