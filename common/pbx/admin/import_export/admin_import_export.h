// Import and export of a PBX's objects, as XML or as a table, in pieces. A session runs at most one
// import and one export at a time.
#pragma once

#include "common/lib/packet.h"

#include <memory>

namespace tarv_os {

class pbx_admin_session;
class pbx_download;
class pbx_upload;

class admin_import_export {
public:
    explicit admin_import_export(pbx_admin_session& session);
    ~admin_import_export();

    enum class format : uint8_t { xml, table };

    void start_export(format as);
    // Returns true if another piece follows, and false if no export is running.
    bool next_piece(packet& piece);
    bool is_exporting() const { return static_cast<bool>(download_); }

    void start_import(format as);
    void refuse_import();
    // Returns the result of the import after the last piece, otherwise packet().
    packet import_piece(packet piece, bool last);

    void stop(); // the administrator's rights have changed

private:
    pbx_admin_session& session_;
    std::unique_ptr<pbx_download> download_;
    std::unique_ptr<pbx_upload> upload_;
    const char* import_result_ = "";
};

} // namespace tarv_os
