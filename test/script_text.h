// Script files as the engine reads them: a stretch of text at a time.
#pragma once

#include "test/test.h"

#include <cstdio>
#include <memory>
#include <string>

namespace tarv_os {

// A stretch of a script and the nodes that point into it. It lives as long as any of its elements
// is held.
struct script_text {
    explicit script_text(size_t size);

    char* end(); // of the text that has been read

    size_t size; // includes the zero byte at the end
    std::unique_ptr<char[]> buffer;
    xml_io document;
    std::vector<bool> was_read; // for each element and attribute
};

// A place in a script file, as shown to its author.
struct script_place {
    std::string file;
    size_t position = 0; // in bytes; 0 means the file as a whole
    bool operator==(const script_place&) const = default;

    std::string name() const; // "calls.xml:12"
    std::string line() const; // the text of that line
};

// Returns the name of an existing file: if there is none of that name, backslashes in it are
// replaced by slashes.
std::string script_path(const std::string& name);

// Returns the steps of a script file in order. Keeps only a part of the file in memory, so a script
// can have any length.
class script_file {
public:
    explicit script_file(const std::string& name); // ends the run when it can't be opened

    script_element next_step(); // none at the end
    const std::string& name() const { return name_; }
    script_place place() const { return {name_, position_}; } // of the last step
    bool has_too_many_nodes() const { return text_->document.node_count() == xml_io::max_nodes; }

private:
    struct closer {
        void operator()(FILE* file) const { fclose(file); }
    };

    void read();
    void drop_before(xml_io::index step, size_t size);
    void remark_steps_after_end();
    size_t position_of(const char* text) const; // in the file
    [[noreturn]] void broken(xml_io::result result);

    std::string name_;
    std::unique_ptr<FILE, closer> file_;
    bool at_end_ = false;            // the whole file has been read
    const char* read_end_ = nullptr; // end of the file's bytes in the current text
    size_t read_ = 0;                // number of bytes read from the file
    size_t position_ = 0;            // of the last step, even if it couldn't be read
    std::shared_ptr<script_text> text_;
    xml_io::index steps_ = xml_io::none; // the element that contains the steps
    xml_io::index last_ = xml_io::none;  // the step returned last
};

} // namespace tarv_os
