#include "Host/TrustStore.h"

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <mbedtls/pem.h>
#include <utility>

static std::unique_ptr<Host::TrustStore> s_Override;

namespace
{
class LinuxTrustStore final : public Host::TrustStore
{
public:
    std::optional<std::vector<std::string>> GetCertificates(Domain domain) override
    {
        if (domain != kSystem)
            return std::nullopt;
        const char* const named = getenv("SSL_CERT_FILE");
        std::ifstream file(named ? named : "/etc/ssl/certs/ca-certificates.crt", std::ios::binary);
        if (!file)
            return std::nullopt;
        const std::string text(std::istreambuf_iterator<char>(file), {});

        std::vector<std::string> certificates;
        constexpr char kBegin[] = "-----BEGIN CERTIFICATE-----";
        for (size_t at = text.find(kBegin); at != text.npos; at = text.find(kBegin, at + 1))
        {
            mbedtls_pem_context block;
            mbedtls_pem_init(&block);
            size_t length = 0;
            if (mbedtls_pem_read_buffer(&block, kBegin, "-----END CERTIFICATE-----",
                                        reinterpret_cast<const unsigned char*>(&text[at]), nullptr, 0, &length) == 0)
                certificates.emplace_back(reinterpret_cast<const char*>(block.buf), block.buflen);
            mbedtls_pem_free(&block);
        }
        return certificates;
    }

    SettingsError GetSettings(const std::string&, Domain, std::vector<Setting>&) override { return kNoSettings; }
};
} // namespace

std::unique_ptr<Host::TrustStore> Host::TrustStore::Open()
{
    return s_Override ? std::move(s_Override) : std::make_unique<LinuxTrustStore>();
}

void Host::TrustStore::Override(std::unique_ptr<TrustStore> store)
{
    s_Override = std::move(store);
}
