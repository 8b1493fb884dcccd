#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace Host
{
/// The certificates for which this machine has settings, above all those of the authorities that it trusts.
///
/// On Linux they all belong to the system. They come from the file that "SSL_CERT_FILE" names, or else from the list of
/// the package ca-certificates.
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
        bool isForTLS = false;         ///< if it is for one use
        std::optional<int32_t> result; ///< 1: trusted as a root, 2: trusted like one, 3: denied
    };
    enum SettingsError
    {
        kNoError,
        kNoSettings,
        kUnreadable
    };

    virtual ~TrustStore() = default;

    static std::unique_ptr<TrustStore> Open();
    /// Lets tests choose what the next call of Open returns.
    static void Override(std::unique_ptr<TrustStore> store);

    /// The certificates in DER form. Returns nothing when the domain can't be read.
    virtual std::optional<std::vector<std::string>> GetCertificates(Domain domain) = 0;
    virtual SettingsError GetSettings(const std::string& certificate, Domain domain,
                                      std::vector<Setting>& settings) = 0;
};
} // namespace Host
