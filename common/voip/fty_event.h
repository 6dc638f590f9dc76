// The operations of the supplementary services, a header a family. They travel in the facility
// lists of signalling events: each packet of sort key 4 holds one of them. Their numbers run from
// 0xf00 on through all families.
#pragma once

#include "common/voip/fty/fty_busy.h"
#include "common/voip/fty/fty_diversion.h"
#include "common/voip/fty/fty_hold.h"
#include "common/voip/fty/fty_isdn.h"
#include "common/voip/fty/fty_presence.h"
#include "common/voip/fty/fty_transfer.h"
#include "common/voip/fty/fty_vendor.h"
