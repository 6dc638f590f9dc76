#include "common/lib/format.h"
#include "common/os/command_events.h"
#include "common/os/file_events.h"
#include "common/os/log_events.h"
#include "common/os/mib.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(event_trace, shows_the_fields_of_the_event) {
    const oid ip = oid_make(1, 3, 6, 1, 2, 1, 4);
    const struct {
        event e;
        const char* text;
    } cases[] = {
        {file_event_open{.flags = file_flag::create | file_flag::read}, "FILE_OPEN(RC)"},
        {file_event_open_result{.result = file_result::auth_required},
         "FILE_OPEN_RESULT(AUTHENTICATION REQUIRED)"},
        {file_event_stat_result{.result = file_result{12}}, "FILE_STAT_RESULT(?)"},
        {file_event_read_result{.data = packet("0123456789"), .eof = true},
         "FILE_READ_RESULT(10,EOF)"},
        {file_event_closedir{.reason = file_close_reason::eject}, "FILE_CLOSEDIR(EJECT)"},
        {log_event_alarm{.code = 0x70003}, "LOG_ALARM 0x70003"},
        {cmd_event_write{.complete = true}, "CMD_WRITE(complete=1)"},
        {mib_event_register{.context = 18, .prefix = ip},
         "MIB_REGISTER  ctx=(18,0x12) oid=1.3.6.1.2.1.4"},
        {mib_event_register{.prefix = ip, .from = 1, .to = 19},
         "MIB_REGISTER  ctx=(0,0x0) oid=1.3.6.1.2.1.4.[1-19]"},
        {mib_event_getnext_result{.vb = 1, .sid = 2, .name = ip},
         "MIB_GETNEXT_RESULT(sid=2,vb=1) err=0 oid=1.3.6.1.2.1.4"},
        {mib_event_set_result{.err = mib_error::read_only}, "MIB_SET_RESULT(sid=0,vb=0) err=4 "},
    };
    for (const auto& [e, text] : cases) {
        trace_text out(200);
        e.trace(out);
        EXPECT_EQ(out.str(), text);
    }
}
