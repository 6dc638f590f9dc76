#include "common/pbx/admin/import_export/pbx_upload.h"

#include "common/os/log_events.h"
#include "common/pbx/admin/import_export/table_rows.h"
#include "common/pbx/admin/import_export/xml_element_stream.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/settings/pbx_links.h"

namespace tarv_os {

const char* pbx_upload::read(std::string_view piece, bool last) {
    if (!is_open_for_changes(pbx_))
        return pbx_not_started;
    if (read_objects(piece, last))
        return nullptr;
    constexpr const char* cannot_read = "Decode error";
    log(cannot_read);
    return cannot_read;
}

void pbx_upload::log(const char* fault) const {
    if (fault)
        pbx_.own_serial().send(
            pbx_.links().log,
            log_event_packet{packet(lib_string("PBX import, line %u: %s", line(), fault))});
}

namespace {

class xml_upload final : public pbx_upload {
public:
    MEM_CLASS(xml_upload, "pbx_upload")
    explicit xml_upload(pbx_api& pbx) : pbx_upload(pbx) {}

    bool read_objects(std::string_view piece, bool last) override {
        objects_.append(piece);
        while (const auto text = objects_.next()) {
            const stored_xml object(str::as_utf8(*text));
            if (!object)
                return false;
            log(import_object(pbx_, object.root()));
        }
        return last ? objects_.is_complete() : !objects_.is_broken();
    }
    unsigned line() const override { return objects_.line(); }

private:
    xml_element_stream objects_;
};

class table_upload final : public pbx_upload {
public:
    MEM_CLASS(table_upload, "pbx_upload")
    table_upload(pbx_api& pbx, const admin_rights& rights)
        : pbx_upload(pbx), requester_(rights), rows_(pbx, rights) {}

    bool read_objects(std::string_view piece, bool last) override;
    unsigned line() const override { return line_; }

private:
    void read_row(std::string_view row);

    object_update_pending requester_; // has the rights of the administrator
    table_rows rows_;
    std::string text_; // the incomplete last row
    unsigned line_ = 1;
    bool is_first_ = true;
};

constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";

// Workbooks, UTF-16 and column names with commas between them, as an English spreadsheet program
// writes them, would be imported as hundreds of objects with meaningless names.
bool is_no_table(std::string_view file) {
    constexpr std::string_view beginnings[] = {"PK\x03\x04", "\xd0\xcf\x11\xe0", "\xff\xfe",
                                               "\xfe\xff"};
    const std::string_view rows = str::after_prefix(file, byte_order_mark).value_or(file);
    const std::string_view first = rows.substr(0, rows.find_first_of("\r\n"));
    return std::ranges::any_of(beginnings, [&](auto mark) { return file.starts_with(mark); }) ||
           (table_rows::is_header(first) &&
            (str::contains(first, ",&") || str::contains(first, ",\"&")));
}

bool table_upload::read_objects(std::string_view piece, bool last) {
    constexpr size_t max_row = 10000;
    constexpr std::string_view row_ends("\r\n\0", 3);
    size_t searched = text_.size();
    text_ += piece;
    if (is_first_ && is_no_table(text_))
        return false;
    size_t start = 0;
    while (true) {
        const size_t end = std::min(text_.find_first_of(row_ends, searched), text_.size());
        if (end - start >= max_row)
            return false;
        if (end == text_.size() && !last)
            break;
        read_row(std::string_view(text_).substr(start, end - start));
        if (end == text_.size())
            break;
        line_ += text_[end] == '\n';
        start = searched = end + 1;
    }
    text_.erase(0, start);
    return true;
}

void table_upload::read_row(std::string_view row) {
    if (std::exchange(is_first_, false) && row.starts_with(byte_order_mark))
        row.remove_prefix(byte_order_mark.size());
    if (row.empty())
        return;
    if (const auto update = rows_.read(str::as_utf8(row)))
        log(object_modify(pbx_, &requester_, *update));
}

} // namespace

std::unique_ptr<pbx_upload> pbx_upload::create(pbx_api& pbx, admin_import_export::format as,
                                               const admin_rights& rights) {
    if (as == admin_import_export::format::xml)
        return std::make_unique<xml_upload>(pbx);
    return std::make_unique<table_upload>(pbx, rights);
}

} // namespace tarv_os
