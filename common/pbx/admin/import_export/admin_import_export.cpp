#include "common/pbx/admin/import_export/admin_import_export.h"

#include "common/pbx/admin/admin_session.h"
#include "common/pbx/admin/import_export/pbx_download.h"
#include "common/pbx/admin/import_export/pbx_upload.h"
#include "common/pbx/pbx_api.h"

namespace tarv_os {

admin_import_export::admin_import_export(pbx_admin_session& session) : session_(session) {}

admin_import_export::~admin_import_export() = default;

void admin_import_export::start_export(format as) {
    download_ = std::make_unique<pbx_download>(session_.pbx(), as, session_.sees_secrets());
}

bool admin_import_export::next_piece(packet& piece) {
    const bool more = download_ && download_->next(piece);
    if (!more)
        download_ = nullptr;
    return more;
}

void admin_import_export::start_import(format as) {
    import_result_ = "";
    upload_ = pbx_upload::create(session_.pbx(), as, session_.rights());
}

packet admin_import_export::import_piece(packet piece, bool last) {
    const char* fault = upload_ ? upload_->read(piece.str(), last) : nullptr;
    if (fault)
        import_result_ = fault;
    else if (upload_ && last)
        import_result_ = "Import complete";
    if (fault || last)
        upload_ = nullptr;
    return last ? packet(lib_string("<info error=\"%s\"/>", import_result_)) : packet();
}

void admin_import_export::refuse_import() {
    import_result_ = "Insufficient Rights";
    upload_ = nullptr;
}

void admin_import_export::stop() {
    if (upload_)
        refuse_import();
    download_ = nullptr;
}

// ---- The commands

static admin_import_export::format requested_format(const admin_line& line) {
    return line.value("/format") == "csv" ? admin_import_export::format::table
                                          : admin_import_export::format::xml;
}

static const pbx_admin_command
    download_command("download", allowed_to::everybody, [](const admin_line& line) {
        admin_import_export& import_export = line.session.import_export();
        import_export.start_export(requested_format(line));
        packet piece = packet::empty_packet();
        if (!import_export.next_piece(piece))
            return piece;
        line.pbx().own_serial().send(
            line.requester, module_event_cmd_result{.data = std::move(piece), .more = true});
        return packet();
    });

// An XML import can set everything an object has, including rights, so it takes full rights. Rows
// of a table are changed with the administrator's own rights.
static const pbx_admin_command
    upload_command("upload", allowed_to::everybody, [](const admin_line& line) {
        const admin_import_export::format as = requested_format(line);
        const admin_level least =
            as == admin_import_export::format::xml ? admin_level::full : admin_level::non_critical;
        if (line.session.rights().level > least) {
            line.session.import_export().refuse_import(); // the file may follow anyway
            return packet::empty_packet();
        }
        line.session.import_export().start_import(as);
        return packet("ok\r\n");
    });

} // namespace tarv_os
