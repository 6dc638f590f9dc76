#include "common/pbx/admin/import_export/csv.h"

#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

std::string csv_field(std::string_view value) {
    std::string field(value);
    const auto is_control = [](unsigned char c) { return c < ' '; };
    std::ranges::replace_if(field, is_control, ' '); // a line feed would begin another row
    if (field.starts_with('&') && field.find_first_of(";\"") == field.npos)
        return "\"&\"" + field.substr(1); // so that it can't pass for a column name
    const bool is_plain = field.empty() || !str::is_one_of(field[0], "\"&");
    if (is_plain && field.find(';') == field.npos)
        return field;
    for (size_t at = 0; (at = field.find('"', at)) != field.npos; at += 2)
        field.insert(at, 1, '"');
    return '"' + field + '"';
}

// Text between the closing quote and the next ';' also belongs to the field.
static std::string take_field(std::string_view& row) {
    std::string field;
    if (row.starts_with('"')) {
        row.remove_prefix(1);
        while (!row.empty()) {
            const size_t quote = std::min(row.find('"'), row.size());
            field += row.substr(0, quote);
            row.remove_prefix(std::min(quote + 1, row.size()));
            if (!row.starts_with('"'))
                break;
            field += '"';
            row.remove_prefix(1);
        }
    }
    const size_t end = std::min(row.find(';'), row.size());
    field += row.substr(0, end);
    row.remove_prefix(end);
    return field;
}

std::vector<std::string> csv_fields(std::string_view row) {
    constexpr size_t max_fields = 100;
    std::vector<std::string> fields{take_field(row)};
    while (!row.empty() && fields.size() < max_fields) {
        row.remove_prefix(1);
        fields.push_back(take_field(row));
    }
    return fields;
}

} // namespace tarv_os
