// Kernel services: time, random numbers, and data about the device.
//
// The running script may answer every call, so each one counts: never call ahead of time, twice, or
// for a value that isn't needed.
#pragma once

#include "common/lib/identifiers.h"

#include <cstddef>
#include <ctime>
#include <optional>
#include <string>

namespace tarv_os {

constexpr uint32_t ticks_per_second = 50; // timers count ticks of 20 ms
constexpr uint32_t timestamps_per_second = 8000;

namespace kernel {

uint32_t get_timestamp(); // counts timestamps_per_second; wraps around
uint32_t get_uptime();    // in seconds
int64_t get_date();       // seconds since 1970, UTC
void set_date(int64_t seconds);
std::tm get_utc_date();
std::tm get_local_date();
int64_t get_local_date64();
int32_t get_local_offset(); // local time minus UTC, in seconds
int64_t local_to_date(const std::tm& local);

uint32_t get_random();
guid create_guid();
uint32_t box_unique_id();
// Unique among all requests of the device. The simulated kernel always returns 1 and expects no
// script step, because scripts compare the bytes of messages.
uint32_t request_number();
int increment(int& counter); // returns the old value

void mode(const char* module, const char* name); // reports a mode of a module
std::optional<std::string> get_mode(const char* module, const char* name); // asks for a mode

// The budget of processing power.
int srtp_mips(); // cost of one encrypted media stream
bool alloc_mips(int n);
void free_mips(int n);

void change_irql();

mac_addr get_mac_addr(); // a free address for a new interface
mac_addr get_mac();      // the device's own address

std::string get_device_name(); // empty if the device has none
int get_device_type();
bool linux_available();
bool uses_host_address();         // interfaces have the address of the host that runs the device
uint32_t get_enterprise_number(); // 0 if the device uses the vendor's number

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
