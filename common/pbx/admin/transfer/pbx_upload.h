// An import of objects, which are changed as they arrive. The log tells which of them failed.
#pragma once

#include "common/pbx/admin/object_change.h"
#include "common/pbx/admin/transfer/admin_transfers.h"

namespace tarv_os {

class pbx_upload {
public:
    static std::unique_ptr<pbx_upload> create(pbx_api& pbx, admin_transfers::format as,
                                              const admin_rights& rights);
    virtual ~pbx_upload() = default;

    // Null, or why it ends here.
    const char* read(std::string_view piece, bool last);

protected:
    explicit pbx_upload(pbx_api& pbx) : pbx_(pbx) {}
    virtual bool take(std::string_view piece, bool last) = 0; // false: this can't be read
    virtual unsigned line() const = 0;                        // that is being read

    void log(const char* fault) const; // nothing for null
    pbx_api& pbx_;
};

} // namespace tarv_os
