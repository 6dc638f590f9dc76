// What the operating system knows of time, chance and the device.
//
// Every call may be answered by the script that runs, so each one counts: never ask ahead, twice or
// for a value that is not needed.
#pragma once

#include "common/lib/identifiers.h"

#include <cstddef>
#include <ctime>
#include <optional>
#include <string>

namespace tarv_os {

constexpr uint32_t ticks_per_second = 50; // timers count ticks of 20 ms

namespace kernel {

uint32_t get_timestamp(); // 8000 a second, wraps around
uint32_t get_uptime();    // in seconds
int64_t get_date();       // seconds since 1970, UTC
void set_date(int64_t seconds);
std::tm get_utc_date();
std::tm get_local_date();
int64_t get_local_date64();
int32_t get_local_offset(); // of local time against UTC, in seconds
int64_t local_to_date(const std::tm& local);

uint32_t get_random();
guid create_guid();
uint32_t box_unique_id();
// A number that no earlier request of the device had. The simulated kernel is not asked for it by
// a step, and always says 1: scripts compare the bytes of messages.
uint32_t request_number();
int increment(int& counter); // the value before

void mode(const char* module, const char* name); // announces a mode of a module
std::optional<std::string> get_mode(const char* module, const char* name); // asks for one

// The budget of processing power.
int srtp_mips(); // what one protected media stream costs
bool alloc_mips(int n);
void free_mips(int n);

void change_irql();

mac_addr get_mac_addr(); // a free one for a new interface
mac_addr get_mac();      // the device's own

std::string get_device_name(); // empty: it has none
int get_device_type();
bool linux_available();
bool uses_host_address(); // an interface is reached under the address of the host that runs it
uint32_t get_enterprise_number(); // 0: the maker's own

const char* get_version_long();
const char* get_version();
const char* get_product();
const char* get_product_short();
const char* get_manufacturer();
const char* get_oem_language();
const char* get_xml_info();
const char* get_serial_number();
const char* get_serial_short();
const char* get_build();
const char* get_hardware_build();

} // namespace kernel
} // namespace tarv_os
