#include "Modules/TLS/Certificates.h"
#include "Host/TrustStore.h"
#include "Tests/Support/WebServer/Certificates.h"

#include <gtest/gtest.h>
#include <map>

static const quarntls_interface& s_TLS = *quarntls_get_interface();

static quarntls_x509list* ParseList(const std::string& text)
{
    quarntls_errorstate error = s_TLS.errorstate_create();
    quarntls_x509list* const list = s_TLS.x509list_create(&error);
    s_TLS.x509list_append_pem(list, text.data(), text.size(), &error);
    EXPECT_EQ(error.code, QUARNTLS_SUCCESS);
    return list;
}

static std::string GetDER(const std::string& text, size_t index = 0)
{
    quarntls_errorstate error = s_TLS.errorstate_create();
    quarntls_x509list* const list = ParseList(text);
    const quarntls_x509_ref certificate = s_TLS.x509list_get_x509(s_TLS.x509list_get_ref(list, &error), index, &error);
    std::string der(s_TLS.x509_export_der(certificate, nullptr, 0, &error), '\0');
    s_TLS.x509_export_der(certificate, reinterpret_cast<uint8_t*>(der.data()), der.size(), &error);
    s_TLS.x509list_free(list);
    return der;
}

TEST(CertificatesTest, FirstErrorStaysAndStopsAllElse)
{
    EXPECT_EQ(s_TLS.invalidHandle, 1u);
    EXPECT_EQ(s_TLS.defaultProtocols.max, QUARNTLS_TLS_1_2);
    EXPECT_EQ(quarntls_get_interface(), &s_TLS);
    EXPECT_NE(quarntls_get_scripting_interface(), &s_TLS);
    EXPECT_EQ(sizeof(quarntls_interface), 16 + 33 * sizeof(void*));

    quarntls_errorstate error = s_TLS.errorstate_create();
    quarntls_x509list* const list = s_TLS.x509list_create(&error);
    EXPECT_EQ(s_TLS.key_parse_pem("abc", 3, nullptr, 0, &error), nullptr);
    EXPECT_EQ(error.code, QUARNTLS_INVALID_FORMAT);
    s_TLS.errorstate_raise_error(&error, QUARNTLS_BUFFER_OVERFLOW);
    s_TLS.errorstate_raise_error(nullptr, QUARNTLS_BUFFER_OVERFLOW);
    EXPECT_EQ(error.code, QUARNTLS_INVALID_FORMAT);

    quarntls_errorstate foreign = {0, 0, 0};
    for (quarntls_errorstate* state : {&error, &foreign, static_cast<quarntls_errorstate*>(nullptr)})
    {
        EXPECT_EQ(s_TLS.x509list_create(state), nullptr);
        EXPECT_EQ(s_TLS.x509list_get_ref(list, state).handle, 1u);
        EXPECT_EQ(s_TLS.x509list_append_pem(list, kPlayerCertificate, sizeof(kPlayerCertificate), state), 0u);
        EXPECT_EQ(s_TLS.x509verify_default_ca({1}, "", 0, nullptr, nullptr, state), QUARNTLS_X509VERIFY_FATAL_ERROR);
    }
    EXPECT_EQ(list->first.raw.p, nullptr);
    s_TLS.x509list_free(list);
}

TEST(CertificatesTest, TextsBecomeLists)
{
    const std::string one = kPlayerCertificate;
    std::string damaged = kLocalhostCertificate;
    damaged[200] = '!';
    const struct
    {
        std::string text;
        size_t count;
        uint32_t code;
    } cases[] = {
        {one + kLocalhostCertificate, 2, QUARNTLS_SUCCESS},
        {one + damaged, 1, QUARNTLS_INVALID_FORMAT},
        {damaged + one, 1, QUARNTLS_INVALID_FORMAT},
        {"words before\n" + one + "and behind", 1, QUARNTLS_SUCCESS},
        {one + '\0' + kLocalhostCertificate, 1, QUARNTLS_SUCCESS},
        {one.substr(0, one.size() - 30), 0, QUARNTLS_INVALID_FORMAT},
        {" \r\n\t ", 0, QUARNTLS_SUCCESS},
        {"abc", 0, QUARNTLS_INVALID_FORMAT},
    };
    for (const auto& [text, count, code] : cases)
    {
        SCOPED_TRACE(text);
        quarntls_errorstate error = s_TLS.errorstate_create();
        quarntls_x509list* const list = s_TLS.x509list_create(&error);
        EXPECT_EQ(s_TLS.x509list_append_pem(list, text.data(), text.size(), &error), count);
        EXPECT_EQ(error.code, code);
        error = s_TLS.errorstate_create();
        const quarntls_x509list_ref reference = s_TLS.x509list_get_ref(list, &error);
        EXPECT_EQ(s_TLS.x509list_get_x509(reference, count, &error).handle, 1u);
        EXPECT_EQ(error.code, QUARNTLS_SUCCESS);
        s_TLS.x509list_free(list);
    }

    quarntls_errorstate error = s_TLS.errorstate_create();
    quarntls_x509list* const list = ParseList(one);
    const quarntls_x509_ref certificate = s_TLS.x509list_get_x509(s_TLS.x509list_get_ref(list, &error), 0, &error);
    uint8_t buffer[1000];
    const size_t length = s_TLS.x509_export_der(certificate, nullptr, 0, &error);
    EXPECT_EQ(s_TLS.x509_export_der(certificate, buffer, length, &error), length);
    s_TLS.x509list_append(list, certificate, &error);
    EXPECT_EQ(error.code, QUARNTLS_SUCCESS);
    EXPECT_EQ(s_TLS.x509_export_der(certificate, buffer, length - 1, &error), 0u);
    EXPECT_EQ(error.code, QUARNTLS_BUFFER_OVERFLOW);
    EXPECT_EQ(list->first.next->raw.len, length);
    s_TLS.x509list_free(list);
}

TEST(CertificatesTest, KeysMayNeedAPassword)
{
    // The key of the client, under the password "open sesame"
    constexpr char kEncrypted[] = R"(-----BEGIN ENCRYPTED PRIVATE KEY-----
MIHVMEAGCSqGSIb3DQEFDTAzMBsGCSqGSIb3DQEFDDAOBAiIZsrxCosxkwICCAAw
FAYIKoZIhvcNAwcECEWpkXse3tFmBIGQyn+o8Ipk65PGZdBWjfSSt7NFFw9Q53zt
Hb6dBBq4JkFUTPehmWdhZZbslIvTsJNVtJ3TFhEK6+n7S/X0lE/Wmow7743p94yA
d62bxYOkIMdeJIRVyUHv3K0m+HNyqq9KJN8mq3mdnNE5R843jgDJtZlBC9R0OX+I
IjxwrbG4orLKfBfh/ouzt6rqg6FZM0Fb
-----END ENCRYPTED PRIVATE KEY-----
)";
    const std::string withHeader = "-----BEGIN RSA PRIVATE KEY-----\nProc-Type: 4,ENCRYPTED\n\nAAAA\n-----END RSA";
    const struct
    {
        std::string text;
        const char* password;
        uint32_t code;
    } cases[] = {
        {kPlayerKey, "", QUARNTLS_SUCCESS},
        {kPlayerKey, "not needed", QUARNTLS_SUCCESS},
        {kEncrypted, "open sesame", QUARNTLS_SUCCESS},
        {kEncrypted, "", QUARNTLS_INVALID_PASSWORD},
        {kEncrypted, "open barley", QUARNTLS_INVALID_PASSWORD},
        {kPlayerCertificate, "", QUARNTLS_INVALID_FORMAT},
        {withHeader, "", QUARNTLS_INVALID_FORMAT},
    };
    for (const auto& [text, password, code] : cases)
    {
        SCOPED_TRACE(text + password);
        quarntls_errorstate error = s_TLS.errorstate_create();
        quarntls_key* const key = s_TLS.key_parse_pem(text.data(), text.size(), password, strlen(password), &error);
        EXPECT_EQ(error.code, code);
        EXPECT_EQ(key != nullptr, code == QUARNTLS_SUCCESS);
        s_TLS.key_free(key);
    }
}

// --- Verification ---

static quarntls_x509verify_result Verify(const char* certificate, const char* name, quarntls_errorstate& error,
                                         quarntls_x509verify_certificate_callback callback = nullptr,
                                         const char* authority = kAuthorityCertificate)
{
    error = s_TLS.errorstate_create();
    quarntls_x509list* const chain = ParseList(certificate);
    quarntls_x509list* const trusted = ParseList(authority);
    const quarntls_x509verify_result result =
        s_TLS.x509verify_explicit_ca(s_TLS.x509list_get_ref(chain, &error), s_TLS.x509list_get_ref(trusted, &error),
                                     name, strlen(name), callback, nullptr, &error);
    s_TLS.x509list_free(chain);
    s_TLS.x509list_free(trusted);
    return result;
}

TEST(CertificatesTest, ChainsAreVerified)
{
    quarntls_errorstate error;
    EXPECT_EQ(Verify(kLocalhostCertificate, "localhost", error), 0u);
    EXPECT_EQ(Verify(kLocalhostCertificate, "example.org", error), QUARNTLS_X509VERIFY_NAME_MISMATCH);
    EXPECT_EQ(Verify(kExpiredCertificate, "localhost", error), QUARNTLS_X509VERIFY_EXPIRED);
    EXPECT_EQ(Verify(kStrangerCertificate, "localhost", error), QUARNTLS_X509VERIFY_NOT_TRUSTED);
    EXPECT_EQ(error.code, QUARNTLS_SUCCESS);

    const auto forgive = [](void*, quarntls_x509_ref, quarntls_x509verify_result, quarntls_errorstate*)
    { return QUARNTLS_X509VERIFY_SUCCESS; };
    const auto pass = [](void*, quarntls_x509_ref, quarntls_x509verify_result result, quarntls_errorstate*)
    { return result; };
    const auto fail = [](void*, quarntls_x509_ref, quarntls_x509verify_result, quarntls_errorstate*)
    { return QUARNTLS_X509VERIFY_FATAL_ERROR; };
    EXPECT_EQ(Verify(kStrangerCertificate, "example.org", error, forgive), 0u);
    EXPECT_EQ(Verify(kStrangerCertificate, "example.org", error, pass), 0xCu);
    EXPECT_EQ(error.code, QUARNTLS_SUCCESS);
    EXPECT_EQ(Verify(kLocalhostCertificate, "localhost", error, fail), QUARNTLS_X509VERIFY_FATAL_ERROR);
    EXPECT_EQ(error.code, QUARNTLS_VERIFY_CALLBACK_FAILED);

    EXPECT_EQ(ToVerifyResult(MBEDTLS_X509_BADCERT_MISSING | MBEDTLS_X509_BADCERT_FUTURE),
              QUARNTLS_X509VERIFY_NOT_DONE | QUARNTLS_X509VERIFY_OTHER);
    EXPECT_STREQ(s_TLS.x509verify_result_to_string(QUARNTLS_X509VERIFY_OTHER), "Unknown error");
    EXPECT_STREQ(s_TLS.x509verify_result_to_string(QUARNTLS_X509VERIFY_FATAL_ERROR), "Fatal error");
}

TEST(CertificatesTest, ServersAreKnownByNameOrAddress)
{
    // Of 127.0.0.1, ::1 and *.example.org, signed by itself
    constexpr char kCertificate[] = R"(-----BEGIN CERTIFICATE-----
MIIBdjCCARygAwIBAgICEAUwCgYIKoZIzj0EAwIwEDEOMAwGA1UEAwwFaG91c2Uw
IBcNMjAwMTAxMDAwMDAwWhgPMjEyMDAxMDEwMDAwMDBaMBAxDjAMBgNVBAMMBWhv
dXNlMFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAETzLmpkhmDP8jhyUdkdP+TtuI
N5aLz3TaDPyqITmUBIXDNtwTbVBABCZQfjIIQqO8cw7utvS4dCQW6fznDYMxfKNk
MGIwMAYDVR0RBCkwJ4cEfwAAAYcQAAAAAAAAAAAAAAAAAAAAAYINKi5leGFtcGxl
Lm9yZzAPBgNVHRMBAf8EBTADAQH/MB0GA1UdDgQWBBRRSW9fyc3mIcQxCMq4vZQB
PsdGazAKBggqhkjOPQQDAgNIADBFAiEA/gpxefkzPlFpuhMRLUrvn18ju4nChwi3
d1tZsIwFsfMCIBMOSTMCFsCqeQbSIzYNgkmFTM+3mhHq0tMHnf2D14sM
-----END CERTIFICATE-----
)";
    quarntls_errorstate error;
    for (const char* name : {"127.0.0.1", "::1", "0:0:0::0:1", "lamp.example.org"})
        EXPECT_EQ(Verify(kCertificate, name, error, nullptr, kCertificate), 0u) << name;
    for (const char* name : {"127.0.0.2", "127.0.0.1.example.com", "::2", "::ffff:127.0.0.1", "example.org",
                             "red.lamp.example.org", "house", ""})
        EXPECT_EQ(Verify(kCertificate, name, error, nullptr, kCertificate), QUARNTLS_X509VERIFY_NAME_MISMATCH) << name;
    EXPECT_EQ(Verify(kCertificate, "127.0.0.1", error), QUARNTLS_X509VERIFY_NOT_TRUSTED);
}

namespace
{
/// Knows one certificate in each domain, or several.
struct FakeTrustStore final : Host::TrustStore
{
    std::optional<std::vector<std::string>> GetCertificates(Domain domain) override { return certificates[domain]; }
    SettingsError GetSettings(const std::string& certificate, Domain domain, std::vector<Setting>& result) override
    {
        const auto found = settings[domain].find(certificate);
        if (found == settings[domain].end())
            return kNoSettings;
        result = found->second;
        return kNoError;
    }

    std::optional<std::vector<std::string>> certificates[3];
    std::map<std::string, std::vector<Setting>> settings[3];
};
} // namespace

TEST(CertificatesTest, TrustFollowsTheMachinesSettings)
{
    const std::string authority = GetDER(kAuthorityCertificate); // signed by themselves
    const std::string stranger = GetDER(kStrangerCertificate);
    const std::string localhost = GetDER(kLocalhostCertificate);
    using Store = Host::TrustStore;
    using Settings = std::vector<Store::Setting>;
    const struct
    {
        const char* what;
        std::optional<std::vector<std::string>> user, system;
        std::map<std::string, Settings> userSettings, administratorSettings;
        std::vector<std::string> trusted;
    } cases[] = {
        {"the system's roots",
         std::nullopt,
         {{authority, localhost, "damaged", stranger}},
         {},
         {},
         {stranger, authority}},
        {"the user's without settings", {{authority}}, std::nullopt, {}, {}, {}},
        {"a root by empty settings",
         {{authority, localhost}},
         std::nullopt,
         {{authority, {}}, {localhost, {}}},
         {},
         {authority}},
        {"the administrator's settings", {{authority}}, std::nullopt, {}, {{authority, {}}}, {authority}},
        {"trusted like a root",
         {{authority, localhost}},
         std::nullopt,
         {{authority, {{.result = 2}}}, {localhost, {{.result = 2}}}},
         {},
         {localhost}},
        {"denied", {{authority}}, {{authority, stranger}}, {{authority, {{.result = 3}}}}, {}, {stranger}},
        {"denied for mail, a root for TLS",
         {{authority}},
         std::nullopt,
         {{authority, {{.isForOneUse = true, .result = 3}, {.isForOneUse = true, .isForTLS = true}}}},
         {},
         {authority}},
        {"a root for mail", {{authority}}, std::nullopt, {{authority, {{.isForOneUse = true, .result = 1}}}}, {}, {}},
    };
    for (const auto& [what, user, system, userSettings, administratorSettings, trusted] : cases)
    {
        SCOPED_TRACE(what);
        auto store = std::make_unique<FakeTrustStore>();
        store->certificates[Store::kUser] = user;
        store->certificates[Store::kSystem] = system;
        store->settings[Store::kUser] = userSettings;
        store->settings[Store::kAdministrator] = administratorSettings;
        Store::Override(std::move(store));
        quarntls_x509list list;
        AppendTrustedCertificates(list);
        std::vector<std::string> found;
        for (const mbedtls_x509_crt* certificate = &list.first; certificate && certificate->raw.p;
             certificate = certificate->next)
            found.emplace_back(reinterpret_cast<const char*>(certificate->raw.p), certificate->raw.len);
        EXPECT_EQ(found, trusted);
    }
}
