#include "common/protocol/h323/h225/call_types.h"

namespace tarv_os::h225 {

const H323_UserInformation h323_UserInformation{asn1_root, "h323_UserInformation"};

} // namespace tarv_os::h225
