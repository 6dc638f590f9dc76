// The kernel services that the firmware calls. Each service looks for its answer in the script
// exactly once per call.
#include "common/os/kernel.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "test/os/identity.h"
#include "test/os/kernel.h"
#include "test/values.h"

#include <cstdlib>

namespace tarv_os {

// Returns the script's step for this kernel call. If the script has none, the error suggests a step
// with the given number. It isn't 0, because some modules repeat the call when the result is 0.
static script_element required_answer(const char* call, uint32_t suggested = 1) {
    const script_element step = the_kernel().optional_call(call);
    if (!step)
        the_kernel().unexpected_call(call, {}, wrong_chk,
                                     script_attribute("ret", std::to_string(suggested)).c_str());
    return step;
}

static uint32_t required_number(const char* call, uint32_t suggested = 1) {
    const script_element step = required_answer(call, suggested);
    uint32_t number = 0;
    test_read_attr_u32(number, step, "ret");
    return number;
}

// ---- Time

uint32_t kernel::get_timestamp() {
    const script_kernel& kernel = the_kernel();
    if (!kernel.automatic)
        return required_number("get_timestamp");
    the_test->report_chk(kernel.name(), kernel.report_entry("get_timestamp"));
    return kernel.ticks() * (8000 / ticks_per_second);
}

uint32_t kernel::get_uptime() {
    uint32_t seconds = 0;
    test_read_attr_u32(seconds, the_kernel().optional_call("get_uptime"), "ret");
    return seconds;
}

// Returns the date that the step gives by "ret", which has 32 bits, or else the kernel's date.
static int64_t date_of(const script_element& step) {
    if (!step.has("ret"))
        return the_kernel().date;
    int32_t date = 0;
    test_read_attr_i32(date, step, "ret");
    return date;
}

int64_t kernel::get_date() {
    return date_of(the_kernel().optional_call("get_date"));
}

int64_t kernel::get_local_date64() {
    return date_of(the_kernel().optional_call("get_local_date"));
}

static std::tm to_local(time_t date) {
    std::tm local{};
    localtime_r(&date, &local);
    return local;
}

std::tm kernel::get_local_date() {
    const script_element step = the_kernel().optional_call("get_local_date");
    if (!step || step.has("ret"))
        return to_local(date_of(step));
    std::tm local{};
    const struct {
        const char* name;
        int& field;
    } fields[] = {
        {"year", local.tm_year}, {"yday", local.tm_yday}, {"mon", local.tm_mon},
        {"mday", local.tm_mday}, {"wday", local.tm_wday}, {"hour", local.tm_hour},
        {"min", local.tm_min},   {"sec", local.tm_sec},
    };
    for (const auto& [name, field] : fields)
        test_read_attr_i32(field, step, name);
    return local;
}

std::tm kernel::get_utc_date() {
    const time_t date = the_kernel().date;
    std::tm utc{};
    gmtime_r(&date, &utc);
    return utc;
}

void kernel::set_date(int64_t seconds) {
    const script_element step = the_kernel().optional_call("set_date");
    const char* expected = step.attribute("time");
    if (expected && strtoll(expected, nullptr, 0) != seconds)
        the_kernel().unexpected_call("set_date", lib_string("time=\"%i\"", seconds), wrong_chk);
    the_kernel().date = seconds;
}

int32_t kernel::get_local_offset() {
    return static_cast<int32_t>(to_local(the_kernel().date).tm_gmtoff);
}

int64_t kernel::local_to_date(const std::tm& local) {
    std::tm normalised = local;
    return mktime(&normalised);
}

// ---- Random numbers and identity

uint32_t kernel::get_random() {
    const script_element step = required_answer("get_random");
    uint32_t number = str::to_unsigned(step.attribute("ret-hex"), 16);
    test_read_attr_u32(number, step, "ret");
    return number;
}

guid kernel::create_guid() {
    guid made{};
    if (const script_element step = the_kernel().optional_call("create_guid")) {
        str::hex_to_bytes(step.attribute("ret"), made);
        return made;
    }
    const uint32_t number = the_kernel().next_guid++;
    for (int i = 0; i < 4; ++i)
        made[i] = static_cast<uint8_t>(number >> (24 - 8 * i));
    return made;
}

int kernel::increment(int& counter) {
    return counter++;
}

uint32_t kernel::box_unique_id() {
    return required_number("box_unique_id", ++the_kernel().unique_ids);
}

uint32_t kernel::request_number() {
    return the_kernel().counts_requests ? ++the_kernel().requests : 1;
}

mac_addr kernel::get_mac_addr() {
    mac_addr free{};
    str::hex_to_bytes(the_kernel().optional_call("get_mac_addr").attribute("ret"), free);
    return free;
}

mac_addr kernel::get_mac() {
    return {0x11, 0x22, 0x33, 0x44, 0x55, 0x66};
}

std::string kernel::get_device_name() {
    return {};
}

int kernel::get_device_type() {
    return the_device.type;
}

bool kernel::linux_available() {
    return false;
}

bool kernel::uses_host_address() {
    return false;
}

uint32_t kernel::get_enterprise_number() {
    return 0;
}

// This function and those below return placeholders, which name the texts of a real device.
const char* kernel::get_version_long() {
    return "VERSION-LONG";
}
const char* kernel::get_version() {
    return "VERSION";
}
const char* kernel::get_product() {
    return "PRODUCT";
}
const char* kernel::get_product_short() {
    return "P-SHORT";
}
const char* kernel::get_manufacturer() {
    return the_device.manufacturer;
}
const char* kernel::get_oem_language() {
    return "OEM_LANGUAGE";
}
const char* kernel::get_xml_info() {
    return "XML-INFO";
}
const char* kernel::get_serial_number() {
    return the_device.serial_number;
}
const char* kernel::get_serial_short() {
    return the_device.short_serial_number;
}
const char* kernel::get_build() {
    return "BUILD";
}
const char* kernel::get_hardware_build() {
    return "HWBUILD";
}

// ---- Modes and resources

static bool names_mode(const script_element& step, const char* module, const char* name) {
    return str::view(step.attribute("mod")) == str::view(module) &&
           str::view(step.attribute("name")) == str::view(name);
}

// Returns the element for the mode `name` in the next step, which may list several modes.
static script_element mode_step(const char* module, const char* name) {
    script_element step = the_kernel().optional_call("mode");
    if (!step)
        return {};
    while (step && !names_mode(step, module, name))
        step = step.next_sibling("mode");
    if (!step)
        the_test->put_back();
    return step;
}

void kernel::mode(const char* module, const char* name) {
    if (!mode_step(module, name))
        the_kernel().unexpected_call(
            "mode", lib_string("mod=\"%s\" name=\"%s\"", str::view(module), str::view(name)),
            wrong_chk);
}

std::optional<std::string> kernel::get_mode(const char* module, const char* name) {
    const script_element step = mode_step(module, name);
    return step ? std::optional(std::string(str::view(step.attribute("ret")))) : std::nullopt;
}

int kernel::srtp_mips() {
    return static_cast<int>(required_number("srtp_mips"));
}

bool kernel::alloc_mips(int n) {
    script_kernel& kernel = the_kernel();
    if (kernel.max_mips >= 0 && kernel.mips + n > kernel.max_mips)
        return false;
    kernel.mips += n;
    return true;
}

void kernel::free_mips(int n) {
    the_kernel().mips -= n;
}

void kernel::change_irql() {
    watch("change_irql");
}

} // namespace tarv_os
