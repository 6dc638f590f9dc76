// The page that a browser gets for a folder.
#pragma once

#include "common/protocol/http/webdav/dav_properties.h"

namespace tarv_os {

struct dav_listing {
    dav_path folder;
    bool gallery = false; // true if the page shows folders and pictures, but no other files

    std::string head() const;
    std::string row(const dav_entry& entry) const;
    static constexpr char foot[] = "</table><hr></body>\n</html>\n";
};

} // namespace tarv_os
