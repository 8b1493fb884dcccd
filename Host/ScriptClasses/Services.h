#pragma once

#include "Host/ScriptClasses/QuarnEngine.h"

// The engine's online services, as a game's scripts see them.

namespace QuarnEngine::Connect
{

/// What the project says about them. A change holds until the game ends.
struct QuarnConnectSettings
{
    static bool GetEnabled() { return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_enabled", bool>(); }
    static void SetEnabled(bool enabled)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_enabled">(enabled);
    }
    static bool GetTestMode() { return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_testMode", bool>(); }
    static void SetTestMode(bool testMode)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_testMode">(testMode);
    }
    static int32_t GetTestInitMode()
    {
        return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_testInitMode", int32_t>();
    }
    static void SetTestInitMode(int32_t mode)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_testInitMode">(mode);
    }
    static std::string GetEventUrl()
    {
        return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_eventUrl", std::string>();
    }
    static void SetEventUrl(const std::string& url)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_eventUrl">(url);
    }
    static std::string GetEventOldUrl()
    {
        return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_eventOldUrl", std::string>();
    }
    static void SetEventOldUrl(const std::string& url)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_eventOldUrl">(url);
    }
    static std::string GetConfigUrl()
    {
        return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_configUrl", std::string>();
    }
    static void SetConfigUrl(const std::string& url)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_configUrl">(url);
    }
};

} // namespace QuarnEngine::Connect

namespace QuarnEngine::Advertisements
{

struct QuarnAdsSettings
{
    static bool GetEnabled() { return CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::get_enabled", bool>(); }
    static void SetEnabled(bool enabled)
    {
        CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::set_enabled">(enabled);
    }
    static bool GetInitializeOnStartup()
    {
        return CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::get_initializeOnStartup", bool>();
    }
    static void SetInitializeOnStartup(bool initialize)
    {
        CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::set_initializeOnStartup">(initialize);
    }
    static bool GetTestMode()
    {
        return CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::get_testMode", bool>();
    }
    static void SetTestMode(bool testMode)
    {
        CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::set_testMode">(testMode);
    }
    static std::string GetGameId(int32_t platform)
    {
        return CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::GetGameId", std::string>(platform);
    }
    static void SetGameId(int32_t platform, const std::string& id)
    {
        CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::SetGameId">(platform, id);
    }
};

} // namespace QuarnEngine::Advertisements

namespace QuarnEngine::CrashReportHandler
{

/// What the developers hear of exceptions and crashes.
struct CrashReportHandler
{
    static bool GetEnableCaptureExceptions()
    {
        return CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::get_enableCaptureExceptions", bool>();
    }
    static void SetEnableCaptureExceptions(bool enable)
    {
        CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::set_enableCaptureExceptions">(enable);
    }
    /// So many messages of the log go into a report.
    static uint32_t GetLogBufferSize()
    {
        return CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::get_logBufferSize", uint32_t>();
    }
    static void SetLogBufferSize(uint32_t size)
    {
        CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::set_logBufferSize">(size);
    }
    static std::string GetInstallationIdentifier()
    {
        return CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::get_installationIdentifier",
                          std::string>();
    }
    static void SetInstallationIdentifier(const std::string& identifier)
    {
        CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::set_installationIdentifier">(identifier);
    }
    /// Null when there is none.
    static String* GetUserMetadata(const std::string& key)
    {
        return CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::GetUserMetadata", String*>(key);
    }
    static void SetUserMetadata(const std::string& key, String* value)
    {
        CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::SetUserMetadata">(key, value);
    }
    static void SetUserMetadata(const std::string& key, const std::string& value)
    {
        SetUserMetadata(key, String::New(value));
    }
};

} // namespace QuarnEngine::CrashReportHandler
