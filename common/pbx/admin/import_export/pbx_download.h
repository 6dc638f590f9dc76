// An export of all objects, a few at a time.
#pragma once

#include "common/os/memory.h"
#include "common/pbx/admin/import_export/admin_import_export.h"
#include "common/pbx/admin/user_element.h"

namespace tarv_os {

class pbx_api;

class pbx_download {
public:
    MEM_CLASS(pbx_download, "pbx_download")

    pbx_download(pbx_api& pbx, admin_import_export::format as, with_secrets secrets)
        : pbx_(pbx), format_(as), secrets_(secrets) {}

    bool next(packet& piece); // returns false for the last piece

private:
    void write(packet& piece, const pbx_user& object) const;
    void write_row(packet& piece, const pbx_user& object) const;

    pbx_api& pbx_;
    const admin_import_export::format format_;
    const with_secrets secrets_;
    std::string last_cn_; // name of the last exported object; empty before the first piece
};

} // namespace tarv_os
