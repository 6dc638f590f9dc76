#include "common/lib/str.h"
#include "common/protocol/http/command_servlet.h"

namespace tarv_os {

namespace {

// Fills a template with the lines of a command's output:
//
//     %<  %>    around the part that is repeated for each line
//     %0 to %9  a word of the line; followed by G: only for a gateway; by L: as a kind of licence
//     %E        links for an Ethernet interface, in place of the template up to %s
//     %S  %s    around text that is left out on the first line
class table_page {
public:
    table_page(std::string_view pattern, std::string_view lines) : rest_(pattern), lines_(lines) {}

    std::string render() {
        while (!rest_.empty()) {
            const std::string_view plain = str::take_until(rest_, "%");
            if (!suppressed_)
                page_ += plain;
            if (!rest_.empty())
                put_marker(take_char());
        }
        return std::move(page_);
    }

private:
    static constexpr size_t max_words = 10;

    char take_char() {
        const char c = rest_[0];
        rest_.remove_prefix(1);
        return c;
    }

    void put_marker(char marker) {
        if (marker == '<')
            row_block_ = rest_;
        if (marker == '<' || marker == '>')
            next_row();
        else if (str::is_digit(marker))
            put_word(marker - '0');
        else if (marker == 'E')
            put_interface_links();
        else if (marker == 'S')
            suppressed_ |= rows_ < 2;
        else if (marker == 's')
            suppressed_ = false;
        else
            page_ += '%';
    }

    void next_row() {
        if (lines_.empty())
            return;
        std::string_view line = str::take_line(lines_);
        words_.clear();
        while (words_.size() < max_words) {
            std::string_view word = str::take_word(line);
            if (word.empty())
                break;
            if (words_.size() == 4) // shown without the part after its last colon
                word = word.substr(0, word.rfind(':'));
            words_.push_back(str::url_decode(word));
        }
        ++rows_;
        rest_ = row_block_.value_or(rest_);
    }

    void put_word(size_t index) {
        const char kind = rest_.starts_with('G') || rest_.starts_with('L') ? take_char() : '\0';
        if (index >= words_.size())
            return;
        const std::string& word = words_[index];
        constexpr std::string_view gateways[] = {"GK", "GW", "EP", "SP"};
        if (kind == 'L') {
            const char letter = word.size() > 8 ? word[8] : '\0';
            page_ += letter == 'P' ? "PBX" : letter == 'G' ? "DECT" : "Gateway";
        } else if (kind != 'G' || std::ranges::count(gateways, words_[0])) {
            for (const char& c : word)
                page_ += c == '<' || c == '>' ? str::xml_entity(c) : std::string_view(&c, 1);
        }
    }

    void put_interface_links() {
        if (words_.empty() || !words_[0].starts_with('E'))
            return;
        std::string& name = words_[0] = words_[0].substr(0, 4);
        const std::string number = name.size() > 3 ? name.substr(3) : "";
        page_ +=
            lib_string("<td> <a href=\"!mod+cmd+%s stats\" target=\"_blank\">Statistics</a><br>"
                       " <a href=\"!mod+cmd+DHCP%s info\" target=\"_blank\">DHCP-info</a><br>"
                       " <a href=\"!mod+cmd+DHCP%s leases\" target=\"_blank\">DHCP-leases</a><br>",
                       name, number, number);
        suppressed_ = true;
    }

    std::string_view rest_; // rest of the template
    std::optional<std::string_view> row_block_;
    std::string_view lines_;
    std::vector<std::string> words_;
    unsigned rows_ = 0;
    bool suppressed_ = false;
    std::string page_;
};

} // namespace

// The file begins with a comment that holds the command.
class servlet_table final : public collecting_servlet {
public:
    MEM_CLASS(servlet_table, "servlet_table")
    using collecting_servlet::collecting_servlet;

private:
    void login_ok() override {
        std::string_view command = content.substr(std::min<size_t>(4, content.size()));
        context.cmd_start(packet(str::take_until(command, "\r")));
    }

    void output(packet whole) override {
        const size_t end = content.starts_with("<!--") ? content.find("-->") : content.npos;
        answer(table_page(end == content.npos ? content : content.substr(end + 3), whole.str())
                   .render());
    }
};

static const servlet_kind_of<servlet_table> table_kind(httpfile_type::table, {http_method::get});

} // namespace tarv_os
