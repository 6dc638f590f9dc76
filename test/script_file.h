// Script files as the engine reads them: one part of the text at a time.
#pragma once

#include "test/script_text.h"

#include <cstdio>

namespace tarv_os {

// A position in a script file, as shown in errors and remarks.
struct script_place {
    std::string file;
    size_t position = 0; // in bytes; 0 means the file as a whole
    bool operator==(const script_place&) const = default;

    std::string name() const; // "calls.xml:12"
    std::string line() const; // text of the line at this place
};

// Returns the name of an existing file. If no file has that name, backslashes in it are replaced by
// slashes, because scripts may come from Windows.
std::string script_path(const std::string& name);

// Returns the steps of a script file in order. Keeps only a part of the file in memory, so a script
// can have any length.
class script_file {
public:
    explicit script_file(const std::string& name); // ends the run if the file can't be opened

    script_element next_step(); // returns none after the last step
    const std::string& name() const { return name_; }
    script_place place() const { return {name_, position_}; } // place of the last step
    bool has_too_many_nodes() const { return text_->document.node_count() == xml_io::max_nodes; }

private:
    struct closer {
        void operator()(FILE* file) const { fclose(file); }
    };

    void read();
    void drop_before(xml_io::index step, size_t size);
    void remark_steps_after_end();
    void remark_open_comments(const char* text);
    size_t position_of(const char* text) const; // position in the file
    [[noreturn]] void broken(xml_io::result result);

    std::string name_;
    std::unique_ptr<FILE, closer> file_;
    bool at_end_ = false;            // the whole file has been read
    const char* read_end_ = nullptr; // end of the file's bytes in the current text
    size_t read_ = 0;                // number of bytes read from the file
    size_t position_ = 0;            // position of the last step, even if it couldn't be parsed
    std::shared_ptr<script_text> text_;
    xml_io::index steps_ = xml_io::none; // the element that contains the steps
    xml_io::index last_ = xml_io::none;  // last step returned
};

} // namespace tarv_os
