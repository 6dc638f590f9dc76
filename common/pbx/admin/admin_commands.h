// The administration's XML commands over SOAP, and the map of this folder.
//
//     <add><user cn="Anna" h323="anna" e164="10" pwd="secret"/></add>       <ok/>
//     <show><user cn="Anna"/><call/></show>
//
//   object_change.h  how the rest of the system changes, deletes and imports objects
//   admin_entry.h    changes of the PBX's password, number filters and access networks
//   pbx_secrets.h    the PBX's password, and the key that encrypts the users' passwords
//   listings.h       the state of the PBX as XML
//   user_element.h   one user as XML
//   phonebook.h      the users as a phone book for other devices
//
//   pbx_admin.h      the web administration: logins, and the commands of its pages
//   admin_session.h  one administrator's session, where commands are added
//   dynamic_pbxs.h   further PBXs that administrators add
//   import_export/   objects as XML or as a table
//   editors/         forms that change objects, their lists and the PBX's settings
//
// Each change is one write to the directory. The PBX updates its objects when it reads them back.
#pragma once

#include "common/lib/document/xml.h"

namespace tarv_os {

class pbx_api;
class soap_http_session;

// Returns the reply, or null if the session sends it later.
const char* admin_command(pbx_api& pbx, soap_http_session& session, const xml_io& command,
                          packet request);

} // namespace tarv_os
