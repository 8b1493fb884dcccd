#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace Host
{
/// The certificates that this machine has settings for, above all those of the authorities that it trusts.
///
/// On Linux they are all the system's: the file that "SSL_CERT_FILE" names, as for other programs, or the list that
/// the package ca-certificates keeps.
class TrustStore
{
public:
    enum Domain
    {
        kUser,
        kAdministrator,
        kSystem
    };
    /// The setting for one use of a certificate, or for all.
    struct Setting
    {
        bool isForOneUse = false;
        bool isForTLS = false;         ///< if it is for one
        std::optional<int32_t> result; ///< 1: it is a root, 2: trusted like one, 3: denied
    };
    enum SettingsError
    {
        kNoError,
        kNoSettings,
        kUnreadable
    };

    virtual ~TrustStore() = default;

    static std::unique_ptr<TrustStore> Open();
    /// Lets tests choose what the next Open() gives.
    static void Override(std::unique_ptr<TrustStore> store);

    /// The certificates in the form DER; nothing for a domain that can't be read.
    virtual std::optional<std::vector<std::string>> GetCertificates(Domain domain) = 0;
    virtual SettingsError GetSettings(const std::string& certificate, Domain domain,
                                      std::vector<Setting>& settings) = 0;
};
} // namespace Host
