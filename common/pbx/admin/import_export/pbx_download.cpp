#include "common/pbx/admin/import_export/pbx_download.h"

#include "common/pbx/admin/import_export/csv.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

using format = admin_import_export::format;

bool pbx_download::next(packet& piece) {
    constexpr int objects_in_piece = 10;
    if (last_cn_.empty())
        piece.put_tail(format_ == format::xml ? "<?xml version=\"1.0\" encoding=\"utf-8\"?><info>"
                                              : "\xef\xbb\xbf");
    int left = objects_in_piece;
    for (const pbx_user* object = pbx_.users().next_user_by_cn(last_cn_); object;
         object = pbx_.users().next_user_by_cn(object->cn())) {
        if (!object->is_export_skipped())
            write(piece, *object);
        if (!piece.empty() && --left == 0) {
            last_cn_ = object->cn();
            return true;
        }
    }
    if (format_ == format::xml)
        piece.put_tail("</info>");
    return false;
}

void pbx_download::write(packet& piece, const pbx_user& object) const {
    if (format_ == format::xml)
        write_export_xml(piece, object, secrets_);
    else if (!object.is_reserved())
        write_row(piece, object);
}

void pbx_download::write_row(packet& piece, const pbx_user& object) const {
    const user_record& record = object.record();
    const std::string node = record.node == "root" ? "" : record.node;
    const std::string location = record.loc == pbx_.numbers().local().name() ? "" : record.loc;
    std::string row;
    for (const std::string& field :
         {record.cn, record.h323, record.e164, record.config, node, location, record.pseudo_type()})
        row += csv_field(field) + ';';
    piece.put_tail(row + "\r\n");
}

} // namespace tarv_os
