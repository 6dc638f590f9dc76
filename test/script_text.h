// Script files as the engine reads them: a stretch of text at a time.
#pragma once

#include "test/test.h"

#include <cstdio>
#include <memory>
#include <string>

namespace tarv_os {

// A stretch of a script and the nodes that point into it. Whoever holds one of its elements keeps
// it.
struct script_text {
    explicit script_text(size_t size);

    char* end(); // of what was read

    size_t size; // with the closing zero byte
    std::unique_ptr<char[]> buffer;
    xml_io document;
};

// Gives out the steps of one file in their order. It holds one stretch of the file, and a second
// one while it goes on to the next, so a script of any length runs in the same memory.
class script_file {
public:
    explicit script_file(const std::string& name); // ends the run when it can't be read

    script_element next_step(); // none at the end
    const std::string& name() const { return name_; }

private:
    struct closer {
        void operator()(FILE* file) const { fclose(file); }
    };

    void read();
    void go_on_from(xml_io::index step, size_t size);
    [[noreturn]] void broken(xml_io::result result);

    std::string name_;
    std::unique_ptr<FILE, closer> file_;
    bool at_end_ = false; // everything was read
    std::shared_ptr<script_text> text_;
    xml_io::index steps_ = xml_io::none; // the element that holds them
    xml_io::index last_ = xml_io::none;  // the step that was given out last
};

} // namespace tarv_os
