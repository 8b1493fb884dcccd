#include "Host/TrustStore.h"
#include "Modules/TLS/Certificates.h"

#include <algorithm>
#include <ranges>

namespace
{
/// The decisions that a certificate's settings may hold.
enum Trust : int32_t
{
    kInvalid,
    kRoot,
    kAsRoot,
    kDeny,
    kUnspecified
};

Trust GetTrust(Host::TrustStore& store, const std::string& certificate)
{
    std::vector<Host::TrustStore::Setting> settings;
    Host::TrustStore::SettingsError error = store.GetSettings(certificate, Host::TrustStore::kUser, settings);
    if (error == Host::TrustStore::kNoSettings)
        error = store.GetSettings(certificate, Host::TrustStore::kAdministrator, settings);
    if (error != Host::TrustStore::kNoError)
        return error == Host::TrustStore::kNoSettings ? kUnspecified : kInvalid;
    if (settings.empty())
        return kRoot;
    for (const Host::TrustStore::Setting& setting : settings)
    {
        if (setting.isForOneUse && !setting.isForTLS)
            continue;
        const int32_t result = setting.result.value_or(kRoot);
        if (result >= kRoot && result <= kDeny)
            return Trust(result);
    }
    return kUnspecified;
}

bool IsSelfSigned(const std::string& der)
{
    quarntls_errorstate error = quarntls_errorstate_create();
    quarntls_x509list* const list =
        quarntls_x509list_parse_der(reinterpret_cast<const uint8_t*>(der.data()), der.size(), &error);
    if (!list)
        return false;
    const mbedtls_x509_buf& subject = list->first.subject_raw;
    const mbedtls_x509_buf& issuer = list->first.issuer_raw;
    const bool isSelfSigned = std::ranges::equal(std::span(subject.p, subject.len), std::span(issuer.p, issuer.len));
    quarntls_x509list_free(list);
    return isSelfSigned;
}
} // namespace

void AppendTrustedCertificates(quarntls_x509list& list)
{
    const std::unique_ptr<Host::TrustStore> store = Host::TrustStore::Open();
    std::vector<std::string> denied; // in no later domain, either
    for (const Host::TrustStore::Domain domain :
         {Host::TrustStore::kUser, Host::TrustStore::kAdministrator, Host::TrustStore::kSystem})
    {
        const std::vector<std::string> certificates =
            store->GetCertificates(domain).value_or(std::vector<std::string>());
        for (const std::string& certificate : certificates | std::views::reverse)
        {
            const Trust trust = domain == Host::TrustStore::kSystem ? kRoot : GetTrust(*store, certificate);
            if (trust == kDeny)
                denied.push_back(certificate);
            if (trust == kDeny || trust == kInvalid || trust == kUnspecified || contains(denied, certificate) ||
                IsSelfSigned(certificate) != (trust == kRoot))
                continue;
            quarntls_errorstate error = quarntls_errorstate_create(); // of one that can't be read
            quarntls_x509list_append_der(&list, reinterpret_cast<const uint8_t*>(certificate.data()),
                                         certificate.size(), &error);
        }
    }
}
