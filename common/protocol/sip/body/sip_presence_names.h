// Names shared by the readers and writers of presence documents.
#pragma once

namespace tarv_os::pidf {

constexpr const char* base = "urn:ietf:params:xml:ns:pidf";
constexpr const char* data_model = "urn:ietf:params:xml:ns:pidf:data-model";
constexpr const char* rpid = "urn:ietf:params:xml:ns:pidf:rpid";
constexpr const char* draft_rpid = "urn:ietf:params:xml:ns:pidf:status:rpid";
constexpr const char* rpid_status = "urn:ietf:params:xml:ns:pidf:status:rpid-status";
constexpr const char* cipid = "urn:ietf:params:xml:ns:pidf:cipid";

// RPID doesn't define this activity, so it is sent as the text of "other".
constexpr const char* do_not_disturb = "do not disturb";

} // namespace tarv_os::pidf
