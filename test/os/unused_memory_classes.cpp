// Memory classes of which no object exists when a script looks. They still appear in the dump of
// all classes, and scripts can check that their count is 0.

#include "common/os/memory.h"

namespace tarv_os {

static const bool registered = [] {
    for (const char* name :
         {"client_gui", "client_gui_box", "client_gui_break", "client_gui_button",
          "client_gui_container", "client_gui_list", "client_gui_list_element", "client_gui_ruler",
          "client_gui_table", "client_gui_table_cell", "client_gui_table_row", "client_gui_text",
          "dectdisplay_recent_upd", "pbx_client_im_message", "servlet_xslt"})
        mem_init(name, 0);
    // Objects of these classes exist only while one event is handled.
    for (const char* name : {"appshare_event_close", "appshare_event_close_result",
                             "appshare_event_create", "appshare_event_create_result",
                             "appshare_event_delete", "appshare_event_delete_result", "sect_entry"})
        mem_init(name, 0);
    mem_init("eth_prot", 130);
    mem_init("passwordComplexity", 4);
    return true;
}();

} // namespace tarv_os
