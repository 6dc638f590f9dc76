#include "test/script_file.h"

#include "common/lib/str.h"
#include "common/os/debug.h"

#include <cstring>
#include <filesystem>
#include <fstream>

namespace tarv_os {

constexpr size_t stretch = 200000;

// Returns the step around a position in a line. Generated scripts may have no line breaks.
static std::string step_in_line(std::string_view line, size_t position) {
    size_t begin = 0, end = line.size();
    for (const char* step : {"<exe ", "<chk ", "<inc "}) {
        const size_t last = line.rfind(step, position);
        begin = last == line.npos ? begin : std::max(begin, last);
        end = std::min(end, line.find(step, position));
    }
    return std::string(str::trim(line.substr(begin, end - begin)));
}

static std::pair<unsigned, std::string> find_line(const script_place& place) {
    std::ifstream file(place.file);
    std::string found, line;
    unsigned number = 0;
    size_t seen = 0;
    for (; seen <= place.position && std::getline(file, line); ++number) {
        seen += line.size() + 1;
        found.swap(line);
    }
    return {number, step_in_line(found, place.position + found.size() + 1 - seen)};
}

std::string script_place::name() const {
    return position ? lib_string("%s:%u", file, find_line(*this).first) : file;
}

std::string script_place::line() const {
    return position ? find_line(*this).second : "";
}

std::string script_path(const std::string& name) {
    std::string path = name;
    std::ranges::replace(path, '\\', '/');
    std::error_code unknown; // for example, the name is too long: opening the file will report it
    const bool found = std::filesystem::exists(name, unknown);
    return !found && std::filesystem::exists(path, unknown) ? path : name;
}

script_file::script_file(const std::string& name)
    : name_(name), file_(fopen(name.c_str(), "rb")), text_(std::make_shared<script_text>(stretch)) {
    if (file_)
        return;
    const char* reason = std::strerror(errno);
    std::error_code unknown; // an empty name has no absolute path
    remark(lib_string("%s: %s", reason, std::filesystem::absolute(name, unknown).string()));
    fail("file open failed");
}

script_element script_file::next_step() {
    if (!read_end_)
        read();
    size_t begin = 0;                         // position in the text where the step begins
    for (size_t size = stretch;; size *= 2) { // reads more until the whole step fits
        xml_io& document = text_->document;
        const xml_io::index step = last_ == xml_io::none
                                       ? document.get_tag(steps_)
                                       : document.get_next_tag(steps_, nullptr, last_);
        if (step != xml_io::none && !begin)
            begin = position_of(document.text(step));
        if (step != xml_io::none && document.closed(step)) {
            position_ = begin;
            last_ = step;
            return {text_, step};
        }
        if (document.closed(steps_)) {
            remark_steps_after_end();
            return {};
        }
        if (at_end_) { // only the closing tags after the last step may be missing
            memcpy(text_->end(), script_text::closing_tags, sizeof script_text::closing_tags);
            if (const auto result = document.read(xml_io::when_full::end_run);
                result != xml_io::result::complete)
                broken(result);
            remark("the file ends without </steps>: are steps missing?");
            return {};
        }
        drop_before(step, size);
    }
}

// Adds a remark if there are steps after an early end tag, or a second script pasted after the
// first, because they would be ignored. A script made from a report may have the report's list of
// objects there.
void script_file::remark_steps_after_end() {
    const xml_io& document = text_->document;
    const auto next = document.get_next_tag(document.parent(steps_), nullptr, steps_);
    const char* found =
        next == xml_io::none ? strstr(document.resume_position(), "<steps>") : document.text(next);
    if (!found || !strcmp(found, "objects"))
        return;
    position_ = position_of(found);
    remark("ignored from here on: an end tag has closed <steps>");
}

// A comment without an end goes on to the end of the next comment, and hides the steps in between.
void script_file::remark_open_comments(const char* text) {
    for (const char* end; (text = strstr(text, "<!--")) && (end = strstr(text, "-->")); text = end)
        if (const char* next = strstr(text + 1, "<!--"); next && next < end) {
            position_ = position_of(text);
            remark("this comment holds the next one, and ends with it");
        }
}

// Drops the text before the step. If there is no step, drops all text that has been parsed.
void script_file::drop_before(xml_io::index step, size_t size) {
    const xml_io& old = text_->document;
    const char* kept = step == xml_io::none ? old.resume_position() : old.text(step);
    const size_t needed = sizeof "test" + sizeof "steps" + (old.end_position() - kept) + 1;
    auto text = std::make_shared<script_text>(std::max(size, needed));
    old.copy_subtree(steps_, step, text->document);
    text_ = std::move(text);
    last_ = xml_io::none;
    read();
}

size_t script_file::position_of(const char* text) const {
    return read_ - (read_end_ - text);
}

void script_file::read() {
    char* end = text_->end();
    const size_t room = text_->buffer.get() + text_->size - 1 - end;
    const size_t more = fread(end, 1, room, file_.get());
    if (ferror(file_.get())) {
        remark(std::strerror(errno)); // for example, a folder
        fail("XML read error");
    }
    end[more] = 0;
    read_end_ = end + more;
    read_ += more;
    remark_open_comments(end);
    at_end_ = strlen(end) < room; // a zero byte counts as the end of the file
    if (const auto result = text_->document.read(xml_io::when_full::end_run);
        result == xml_io::result::syntax_error)
        broken(result);

    const script_element test(text_, text_->document.get_tag(xml_io::none, "test"));
    steps_ = test.child("steps").index();
    if (steps_ == xml_io::none) {
        remark(test ? "<steps> is missing in <test>" : "<test> is missing");
        fail("top level tag test missing");
    }
}

// Reports a syntax error. Shows the last step that was found, and the line where the reader
// stopped, or where a comment without an end begins.
void script_file::broken(xml_io::result result) {
    const xml_io& document = text_->document;
    const char* unfinished = document.resume_position();
    const bool in_comment = std::string_view(unfinished).starts_with("!--");
    const char* stop = in_comment ? unfinished : document.end_position();
    const script_place end{name_, position_of(stop)};
    const auto steps = document.get_tag(document.get_tag(xml_io::none, "test"), "steps");
    for (auto step = steps == xml_io::none ? steps : document.get_tag(steps); step != xml_io::none;
         step = document.get_next_tag(steps, nullptr, step))
        position_ = position_of(document.text(step));
    if (!end.position)
        remark("the file is empty, or not in UTF-8");
    else if (!in_comment && position_ && place().name() != end.name())
        remark("the mistake is in this step or behind it");
    position_ = end.position;
    if (in_comment)
        remark("this comment has no end");
    else if (end.position && *stop && *stop != '\n')
        remark("unreadable from here: " +
               std::string(stop, std::min<size_t>(strcspn(stop, "\n"), 30)));
    debug::printf("XML error %u", result);
    fail("XML read error");
}

} // namespace tarv_os
