#include "test/os/timer.h"

#include "common/os/debug.h"
#include "common/os/kernel.h"
#include "test/os/identity.h"
#include "test/os/kernel.h"
#include "test/values.h"

namespace tarv_os {

// ---- Firmware interface

p_timer::p_timer(serial& owner, context_t context, uint32_t timeout, calls kind)
    : timer_(std::make_unique<script_timer>(*this, owner, context, timeout, kind)) {}

p_timer::~p_timer() = default;

void p_timer::init(serial& owner, context_t context) {
    timer_->init(owner, context, calls::timeout);
}

void p_timer::initx(serial& owner, context_t context) {
    timer_->init(owner, context, calls::timeoutx);
}

void p_timer::start(uint32_t ticks) {
    timer_->start(ticks);
}

void p_timer::start_ctx(uint32_t ticks, context_t context) {
    timer_->set_context(context);
    timer_->start(ticks);
}

uint32_t p_timer::stop() {
    return timer_->stop();
}

bool p_timer::running() {
    return timer_->running();
}

void sys_timer::start(uint32_t ticks) {
    interval_ = ticks / ticks_per_second;
    expiry_ = kernel::get_uptime() + interval_;
    timer_.start(ticks);
}

uint32_t sys_timer::remaining() {
    return running() ? expiry_ - std::min(expiry_, kernel::get_uptime()) : 0;
}

// ---- Script interface

script_timer::script_timer(p_timer& timer, serial& owner, context_t context, uint32_t timeout,
                           p_timer::calls kind)
    : test_object(nullptr), timer_(timer), owner_(&owner), context_(context), kind_(kind) {
    script_kernel& kernel = the_kernel();
    if (const script_element step = kernel.optional_call("p_timer")) {
        const char* name = step.attribute("ret");
        if (!name)
            fail("timer needs name");
        if (timeout && !step.has("started") && !kernel.automatic)
            fail("timer wrongly started");
        if (!timeout && step.has("started"))
            fail("timer not started");
        test_read_attr_unless_false(skip_, step, "skip");
        set_name(name);
    } else {
        skip_ = true;
        set_name(lib_string("%08x", static_cast<const void*>(this)).c_str());
    }
    if (timeout && kernel.automatic)
        run(timeout);
    set_running(timeout);
}

script_timer::~script_timer() {
    set_running(false);
}

void script_timer::set_running(bool running) {
    the_kernel().running_timers += running - running_;
    running_ = running;
}

script_element script_timer::step_for(const char* call) {
    return skip_ ? optional_call(call) : expect_call(call, wrong_chk);
}

void script_timer::run(uint32_t timeout) {
    the_kernel().timers.start(*this, timeout);
    started_ = the_kernel().ticks();
    set_running(true);
}

uint32_t script_timer::halt() {
    remove();
    set_running(false);
    return the_kernel().ticks() - started_;
}

void script_timer::init(serial& owner, context_t context, p_timer::calls kind) {
    const char* call = kind == p_timer::calls::timeout ? "init" : "initx";
    if (the_kernel().automatic)
        the_test->report_chk(name(), packet(lib_string("<%s/>", call)));
    else
        step_for(call);
    owner_ = &owner;
    context_ = context;
    kind_ = kind;
}

void script_timer::start(uint32_t timeout) {
    if (the_kernel().automatic) {
        the_test->report_chk(name(), the_kernel().report_entry("start"));
        run(timeout);
        return;
    }
    if (const script_element step = step_for("start")) {
        uint32_t expected = timeout;
        test_read_attr_u32(expected, step, "timeout");
        if (expected != timeout)
            unexpected_call("start", lib_string("timeout=\"%i\"", timeout), wrong_chk);
    }
    set_running(true);
}

uint32_t script_timer::stop() {
    if (the_kernel().automatic) {
        the_test->report_chk(name(), the_kernel().report_entry("stop"));
        return halt();
    }
    step_for("stop");
    set_running(false);
    return 0;
}

bool script_timer::running() {
    if (the_kernel().automatic)
        the_test->report_chk(
            name(), packet(running_ ? "<running ret=\"true\"/>" : "<running ret=\"false\"/>"));
    else
        step_for("running");
    return running_;
}

// ---- Time-outs: the owner may start, stop or destroy the timer, so nothing touches it afterwards

void script_timer::expire() {
    set_running(false);
    const bool x = kind_ == p_timer::calls::timeoutx;
    the_test->report_exe(name(),
                         the_kernel().report_entry(x ? "serial_timeoutx" : "serial_timeout"));
    call_owner(kind_);
}

void script_timer::exe(const script_element& step) {
    const bool x{step.child("serial_timeoutx")};
    if (x || step.child("serial_timeout")) {
        halt();
        call_owner(x ? p_timer::calls::timeoutx : p_timer::calls::timeout);
    }
    serial_queue_run();
}

void script_timer::call_owner(p_timer::calls kind) {
    run_on_its_device(*owner_, [&] {
        if (kind == p_timer::calls::timeoutx)
            owner_->serial_timeoutx(timer_, context_);
        else
            owner_->serial_timeout(context_);
    });
}

} // namespace tarv_os
