#include "common/pbx/admin/import_export/table_rows.h"

#include "common/pbx/admin/user_element.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/settings/pbx_settings.h"

namespace tarv_os {

constexpr const char* own_location = "!";

static constexpr std::pair<std::string_view, std::optional<std::string> pbx_object_update::*>
    text_columns[] = {
        {"&cn", &pbx_object_update::cn},         {"&h323", &pbx_object_update::h323},
        {"&e164", &pbx_object_update::e164},     {"&dn", &pbx_object_update::dn},
        {"&node", &pbx_object_update::node},     {"&pbx", &pbx_object_update::loc},
        {"&config", &pbx_object_update::config}, {"&pwd", &pbx_object_update::pwd},
};

table_rows::table_rows(pbx_api& pbx, const admin_rights& rights)
    : pbx_(pbx), columns_{{"&cn", ""},
                          {"&h323", ""},
                          {"&e164", ""},
                          {"&config", ""},
                          {"&node", rights.node.empty() ? "root" : rights.node, true},
                          {"&pbx", rights.location.empty() ? own_location : rights.location, true},
                          {"pseudo/&type", ""},
                          {"&pwd", ""},
                          {"grp/&name", ""},
                          {"grp/&mode", ""},
                          {"device/&hw", ""},
                          {"device/&text", ""}} {}

bool table_rows::is_header(std::string_view text) {
    return text.starts_with('&') || std::ranges::any_of(text_columns, [&](const auto& column) {
               return text.starts_with(lib_string("\"%s\"", column.first));
           });
}

std::optional<pbx_object_update> table_rows::read(std::string_view text) {
    const std::vector<std::string> row = csv_fields(text);
    if (row.size() > 2 && row[0].empty() && row[1] == "dect") {
        gateway_ = row[2];
        return {};
    }
    pbx_object_update update{.guid = "?", .cn = row[0]};
    if (!gateway_.empty()) {
        add_handset(update, row);
        return update;
    }
    if (is_header(text)) {
        name_columns(row);
        return {};
    }
    const auto value = [&](size_t i) -> const std::string& {
        return i < row.size() && !row[i].empty() ? row[i] : columns_[i].absent;
    };
    for (size_t i = 0; i < columns_.size(); ++i)
        if (columns_[i].name == "&cn" && !value(i).empty())
            update.cn = value(i);
    const user_record* before = pbx_.store().latest(*update.cn);
    for (size_t i = 0; i < columns_.size(); ++i)
        if (!value(i).empty() && !is_unchanged(before, columns_[i], value(i)))
            set(update, columns_[i].name, value(i));
    return update;
}

// Whether the object keeps its present value. An export leaves node and PBX empty where the
// object uses the defaults, and has only the type of a special object.
bool table_rows::is_unchanged(const user_record* before, const column& column,
                              const std::string& value) {
    if (column.name == "&pwd")
        return value == hidden_password;
    if (!before)
        return false;
    if (column.name == "pseudo/&type")
        return before->pseudo_type() == value;
    const bool is_given = &value != &column.absent;
    return column.keeps_none && !is_given &&
           (column.name == "&node" ? before->node : before->loc).empty();
}

void table_rows::name_columns(const std::vector<std::string>& row) {
    columns_.clear();
    for (const std::string& field : row) {
        const size_t equals = std::min(field.find('='), field.size());
        columns_.push_back(
            {field.substr(0, equals), field.substr(std::min(equals + 1, field.size()))});
    }
}

// ---- Columns

template <class Part>
static void open(std::optional<std::vector<Part>>& list, Part part) {
    if (!list)
        list.emplace();
    list->push_back(std::move(part));
}

void table_rows::set(pbx_object_update& update, const std::string& name,
                     const std::string& value) const {
    for (const auto& [column, member] : text_columns)
        if (name == column)
            update.*member = value;
    if (name == "&pbx" && value == own_location)
        update.loc = pbx_.settings().location.view();
    else if (name == "pseudo/&type")
        update.pseudo =
            xml_text_of([&](xml_body_node top) { top.add("pseudo").attribute("type", value); });
    else if (name == "grp/&name")
        open(update.groups, {.name = value});
    else if (name == "grp/&mode" && update.groups)
        update.groups->back().active = value == "active";
    else if (name == "device/&hw")
        open(update.devices, {.hw = value});
    else if (name == "device/&text" && update.devices)
        update.devices->back().text = value;
}

// ---- Handsets

void table_rows::add_handset(pbx_object_update& update, const std::vector<std::string>& row) const {
    const auto field = [&](size_t i) { return i < row.size() ? row[i] : std::string(); };
    const auto given = [&](size_t i) {
        return field(i).empty() ? std::nullopt : std::optional(field(i));
    };
    update.h323 = given(1);
    update.e164 = given(2);
    if (update.e164) {
        update.node = "root";
        update.loc = pbx_.settings().location.view();
    }
    update.dn = given(3);
    if (row.size() > 5)
        update.others = {xml_text_of([&](xml_body_node top) {
            top.add("gw")
                .attribute("name", gateway_)
                .text_if_any("dsp", field(5))
                .text_if_any("ipei", field(6))
                .text_if_any("ac", field(7));
        })};
}

} // namespace tarv_os
