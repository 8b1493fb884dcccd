#pragma once

#include "Modules/WebRequest/Transport/Transport.h"

/// Says whether the address names a file of this machine, as "file:///home/me/level" and
/// "file://localhost/home/me/level" do.
bool IsLocalFileURL(core::string_ref url);

/// Reads a local file through the engine's file system.
class TransportFile final : public Transport
{
public:
    WebError DoRequest(const TransportRequest& hop) override;
    bool IsSynchronous() const override { return true; }
    int64_t GetResponseCode() const override { return m_Status; }

private:
    int64_t m_Status = 0;
};
