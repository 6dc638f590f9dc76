// An import of objects. Each object is written to the directory as soon as its data has arrived.
// Failures are logged.
#pragma once

#include "common/pbx/admin/import_export/admin_import_export.h"
#include "common/pbx/admin/object_change.h"

namespace tarv_os {

class pbx_upload {
public:
    static std::unique_ptr<pbx_upload> create(pbx_api& pbx, admin_import_export::format as,
                                              const admin_rights& rights);
    virtual ~pbx_upload() = default;

    // Returns null, or an error text that ends the import.
    const char* read(std::string_view piece, bool last);

protected:
    explicit pbx_upload(pbx_api& pbx) : pbx_(pbx) {}
    // False if the piece is malformed.
    virtual bool read_objects(std::string_view piece, bool last) = 0;
    virtual unsigned line() const = 0; // number of the current line, for the log

    void log(const char* fault) const; // does nothing if there is no fault
    pbx_api& pbx_;
};

} // namespace tarv_os
