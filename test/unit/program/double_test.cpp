#include "test/doubles/double.h"

#include "common/lib/str.h"
#include "common/os/command_events.h"
#include "common/os/file_events.h"
#include "common/os/flash_events.h"
#include "common/os/services.h"
#include "common/os/vars.h"
#include "test/unit/event_check.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

namespace {

template <class I>
I& service(const char* instance_name) {
    return *modman::find_interface<I>(instance_name);
}

// Plays the code under test: stores notes as variables, flash records and files.
class notebook final : public tested_module {
public:
    using tested_module::tested_module;

    bool cmd(arguments words) override {
        const std::string_view what = words[0];
        if (what == "write")
            write(words[1]);
        else if (what == "collect")
            collect();
        else if (what == "count")
            count();
        else if (what == "ask")
            send(*service<cmdx>("CMD0").create_cmd(*this, 0, "NOTES", false), cmd_event_close{});
        return true;
    }

    void serial_event(serial*, event& e) override {
        if (const auto* opened = e.as<file_event_open_result>()) {
            if (opened->result == file_result::success)
                send(*file_, file_event_write{.data = packet(line_)});
        } else if (e.is<file_event_write_result>()) {
            send(*file_, file_event_close{});
        } else if (e.is<file_event_close>()) {
            send(service<file_provider>("FILES"), serial_event_close{.closing = file_});
        }
    }

private:
    void write(const char* line) {
        line_ = line;
        file_ = service<file_provider>("FILES").create_file(*this, 0, "NOTES", false);
        send(*file_,
             file_event_open{.name = "notes.txt", .flags = file_flag::write | file_flag::create});
    }

    void collect() { // joins all records into one
        flash_owner* owner = service<flash>("FLASH").create_owner(*this, 0, "NOTES", false);
        packet all;
        while (packet record = owner->enum_record())
            all.join(std::move(record));
        send(*owner, flash_event_create_record{.data = all});
    }

    void count() {
        const auto last = the_vars->read("NOTES", "COUNT");
        const std::string next = std::to_string(last ? str::to_int(last->str()) + 1 : 1);
        the_vars->create("NOTES", "COUNT", -1, next, vars_type::text);
    }

    serial* file_ = nullptr;
    std::string line_;
};
module_of<notebook> notebook_kind("test_notebook");

// A file system for real files, with one file in its only directory.
class cabinet final : public file_provider, public module_entity {
public:
    explicit cabinet(arguments start_line)
        : file_provider("CABINET", *this), module_entity(start_line[0]) {}
    serial* get_serial() override { return this; }

    serial* create_file(serial&, context_t, const char*, bool) override { return nullptr; }
    serial* create_directory(serial& user, context_t context, const char* name, bool) override {
        auto* made = new drawer(name);
        made->bind(user, context);
        return made;
    }

private:
    class drawer final : public serial {
        using serial::serial;
        void serial_event(serial*, event& e) override {
            if (e.is<file_event_readdir>())
                return send_bound(file_event_readdir_result{.name = "Notes.txt", .size = 4});
            send_bound(std::move(e));
            delete this;
        }
    };
};
module_of<cabinet> cabinet_kind("test_cabinet");

std::string tell_notebook(const std::string& what) {
    return start("test_notebook N") + "<exe obj='modman'><cmd cmdline='N " + what + "'/></exe>";
}

} // namespace

TEST(file_double, creates_files_that_the_script_answers_for) {
    const std::string steps = start("test_file_provider FILES") + tell_notebook("write milk");
    EXPECT_EQ("", error_of(steps + R"(
        <chk obj="FILES"><create_file ret="notes"/></chk>
        <chk obj="notes"><ev><file_open name="NOTES.TXT" flags="WC"/></ev></chk>
        <exe obj="notes"><ev dst="FILES"><file_open_result/></ev></exe><!-- only to its user -->
        <chk obj="notes"><ev><file_write hex="6d 69 6c 6b"/></ev></chk>
        <exe obj="notes"><ev><file_write_result/></ev></exe>
        <chk obj="notes"><ev><file_close/></ev></chk>
        <exe obj="notes"><ev><file_close/></ev></exe>
        <chk obj="FILES"><ev><serial_close serial="notes"/></ev></chk>)"));
    EXPECT_EQ("", error_of(steps + R"(
        <chk obj="FILES"><create_file ret="notes"/></chk>
        <chk obj="notes"><ev><file_open name="notes.txt" flags="WC"/></ev></chk>
        <exe obj="notes"><ev><file_open_result result="Out_Of_Space"/></ev></exe>)"));
}

TEST(file_double, uses_the_directories_of_a_real_file_system) {
    EXPECT_EQ("", error_of(start("test_cabinet CABINET") + R"(
        <exe obj="test_fileio_user"><create_directory provider="CABINET" ret="dir"/></exe>
        <exe obj="dir"><ev><file_readdir/></ev></exe>
        <chk obj="dir"><ev><file_readdir_result name="NOTES.TXT"/></ev></chk>
        <exe obj="dir"><ev><file_closedir/></ev></exe>
        <chk obj="dir"><ev><file_closedir/></ev></chk>
        <chk obj="dir"><deleted/></chk>)"));
}

TEST(flash_double, supplies_records_while_there_are_steps) {
    EXPECT_EQ("", error_of(start("test_flashman FLASH") + tell_notebook("collect") + R"(
        <chk obj="FLASH"><create_owner ret="owner"/></chk>
        <chk obj="owner"><enum_record type="hex">01 02 03</enum_record></chk>
        <chk obj="owner"><enum_record/></chk>
        <chk obj="owner"><enum_record>ab</enum_record></chk>
        <chk obj="owner"><ev>
          <flash_event_create_record context="5"><data type="hex">0102036162</data></flash_event_create_record>
        </ev></chk>)"));
}

TEST(flash_event, has_a_record_of_bytes) {
    packet record("ab");
    record.set_sort_key(7);
    const auto differs = [](const packet& sent, const char* data) {
        return difference(flash_event_create_record{.data = sent},
                          lib_string("<flash_event_create_record><data data='%s'/>"
                                     "</flash_event_create_record>",
                                     data));
    };
    EXPECT_EQ(differs(record, "ab"), "");
    EXPECT_EQ(differs(record, "abc"), "data");
    EXPECT_EQ(differs(packet::empty_packet(), ""), "");
}

TEST(vars_double, answers_reads_and_checks_writes) {
    const std::string steps = tell_notebook("count");
    EXPECT_EQ("", error_of(steps + R"(
        <chk obj="test_vars"><read mod="NOTES" name="COUNT" index="-1" ret-name="COUNT">41</read></chk>
        <chk obj="test_vars"><create mod="NOTES" name="COUNT" index="-1" type="hex">3432</create></chk>)"));
}

TEST(command_double, creates_bound_command_streams) {
    EXPECT_EQ("", error_of(start("test_command CMD0") + tell_notebook("ask") + R"(
        <chk obj="CMD0"><create_cmd ret="cmd"/></chk>
        <chk obj="cmd"><ev><cmd_close/></ev></chk>
        <exe obj="cmd"><ev><cmd_close_result/></ev></exe>
        <exe obj="CMD0"><ev dst="cmd"><cmd_close/></ev></exe>)"));
}

TEST(doubles, show_how_to_correct_a_wrong_script) {
    const std::string files = start("test_file_provider FILES") + tell_notebook("write milk");
    const std::string flash = start("test_flashman FLASH") + tell_notebook("collect") +
                              "<chk obj='FLASH'><create_owner ret='owner'/></chk>";
    expect_runs({
        {files, "chk failed", R"(<chk obj="FILES"><create_file name="NOTES"/></chk>)"},
        {files, "chk failed", R"(came: <chk obj="FILES"><create_file name="NOTES" ret=""/></chk>)"},
        {files + "<chk obj='FILES'><create_file/></chk>", "chk failed", "difference: ret"},
        {files + "<chk obj='FILES'><create_file ret='f'/></chk>"
                 "<chk obj='f'><ev><file_open name='notes.txt' flags='W'/></ev></chk>",
         "event compare failed", "FILE_OPEN(WC)"},
        {flash + "<chk obj='owner'><ev><flash_event_create_record><data type='hex'>00</data>"
                 "</flash_event_create_record></ev></chk>",
         "event compare failed", "difference: data"},
        {tell_notebook("count") + "<chk obj='test_vars'><read mod='NOTES' name='COUNT'/></chk>",
         "chk failed", R"(<chk obj="test_vars"><read mod="NOTES" name="COUNT" index="-1"/></chk>)"},
        {tell_notebook("count") +
             "<chk obj='test_vars'><read mod='NOTES' name='COUNT' index='-1'/></chk>"
             "<chk obj='test_vars'><create mod='NOTES' name='COUNT' index='-1'>2</create></chk>",
         "exe expected", R"(name="COUNT" index="-1" <create type="text">1</create>)"},
        {tell_notebook("count") +
             "<chk obj='test_vars'><read mod='NOTES' name='COUNT' index='-1'>2</read></chk><exe/>",
         "obj missing", "the value counts only with ret-name"},
        {start("test_serial A") +
             "<exe obj='A'><ev dst='A'><ras_registration>"
             "<alias type='H323'>anna</alias></ras_registration></ev></exe><exe/>",
         "obj missing", "no type of alias: H323"},
        {start("test_serial A") + "<exe obj='A'><ev/></exe>", "unkown event", "<ev> is empty"},
        {start("test_file_provider FILES") +
             "<exe obj='test_fileio_user'><create_directory provider='FILES' ret='d'/></exe>"
             "<exe obj='d'><ev><file_readdir/></ev></exe>",
         "serial not found", ""},
    });
}
