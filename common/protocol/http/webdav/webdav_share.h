// The drives of the device as a WebDAV share (RFC 4918).
//
// servlet_webdav hands each request to a webdav_backend, which owns its dav_answer and its handles
// (dav_file.h), and a dav_method does the work:
//
//     dav_get.cpp       GET, with dav_listing for folders
//     dav_put.cpp       PUT
//     dav_files.cpp     HEAD, DELETE, MKCOL, COPY, MOVE
//     dav_propfind.cpp  PROPFIND, PROPPATCH, with dav_properties
//     dav_lock.cpp      LOCK, UNLOCK, with dav_locks
#pragma once

#include "common/lib/list.h"
#include "common/protocol/http/webdav/dav_locks.h"

namespace tarv_os {

class dav_file;
class webdav_backend;

// State shared by all web servers of the device. It is deleted with the last of them.
class webdav_share {
public:
    static std::shared_ptr<webdav_share> of_device();
    webdav_share();
    ~webdav_share();

    dav_locks locks;
    // Open files by path key. Files add and remove themselves.
    using open_files = std::multimap<std::u32string, dav_file*>;
    open_files files;
    owning_list<webdav_backend> backends;
};

} // namespace tarv_os
