// The report of a run: an XML document of everything that happened, in chronological order. The
// style sheet test.xsl turns it into a readable log.
#pragma once

#include "test/test.h"

#include <fstream>

namespace tarv_os {

class test_report {
public:
    bool open(const char* file_name); // returns false if the file can't be created
    void announce(const char* object);

    void step(const script_element& step);
    // Records what an object did. The content must be XML.
    void record(const char* kind, const char* object, const packet& content);
    void debug_text(std::string_view text);
    void error(const char* cause, const std::string& script);
    bool close(); // returns false if a write has failed, for example on a full disk

private:
    void write(std::string_view xml);

    std::ofstream file_;
    std::string objects_; // the list of objects at the end of the report
    size_t object_count_ = 0;
};

} // namespace tarv_os
