#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>

/// How long an address takes to answer. A script asks, a background job finds out:
///
///     PingTime* ping = PingTime::Create("192.168.0.1"); // for the caller, who releases it
///     ping->Retain();                                   // for the job, which releases it too
///     GetBackgroundJobQueue()->ScheduleJob(&PingJob, ping);
class PingTime
{
public:
    static PingTime* Create(core::string_ref ip);

    explicit PingTime(core::string_ref ip) : m_IP(ip, kMemNetwork) {}
    PingTime(const PingTime&) = delete;

    void Retain() { m_ReferenceCount.fetch_add(1); }
    void Release(); ///< the last one deletes the record

    int32_t GetTime() const; ///< milliseconds; -1 while unknown and after a failure
    bool IsDone() const;
    core::string GetIP() const;

private:
    friend void PingJob(void* pingTime);

    void Finish(int32_t time);

    int32_t m_Time = -1;
    bool m_Done = false;
    const core::string m_IP;
    std::atomic<int32_t> m_ReferenceCount{1};
    mutable Mutex m_Mutex; // guards time and done
};

/// Sends one echo request and waits up to a second for the answer. Releases the record. When the network fails, or
/// finds no such host, the record is done without a time. Two addresses never work anywhere, "" and those of IPv4 in
/// the form of IPv6: with them it is never done, which games have always had to know.
void PingJob(void* pingTime);

struct sockaddr;

/// Lets tests replace the function that makes a socket connected to the address, since not every machine lets its users
/// send echo requests. Null is the engine's own way.
void SetPingSocketOpener(int (*opener)(const sockaddr* address, uint32_t addressLength));
