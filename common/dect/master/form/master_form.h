// The master's configuration page. Builds its document, and handles the submitted fields that
// aren't options: the trunks and the password of the mobility master.
#pragma once

#include "common/dect/master/trunks/trunk_configuration.h"
#include "common/lib/document/xml.h"
#include "common/os/config.h"

#include <functional>

namespace tarv_os {

struct master_context;

class master_form {
public:
    explicit master_form(master_context& master) : master_(master) {}

    // The document "info"; `options` adds the options of the command line.
    using write_options = std::function<void(xml_io& xml, xml_io::index info)>;
    packet xml_info(arguments words, const write_options& options);

    // Handles a form that was submitted by a button for a single action, such as activating the
    // mirror. Returns false for any other form; the fields of that form must be stored.
    bool handle_button(arguments words);
    void begin(); // call before the fields of a form that will be stored
    void row_field(arguments group, config_lines& lines); // handles a field that isn't an option

private:
    void finish_row(trunk_line row, config_lines& lines);

    master_context& master_;
    trunk_line row_;
    std::vector<trunk_line> numbered_; // the configured trunks and the rows so far
    unsigned rows_written_ = 0;
    bool last_had_trunks_ = false;
};

} // namespace tarv_os
