/*
 * Replaces what the engine learns about its machine with values that a test sets. The constructor
 * hands the object to Override and the destructor hands over nullptr, while each getter returns a
 * copy of its field.
 */
#pragma once

#include "Host/SystemInformation.h"

/// Shows the engine another machine while it lives: each answer is a field.
struct FakeSystemInformation final : Host::SystemInformation
{
    FakeSystemInformation() { Override(this); }
    ~FakeSystemInformation() override { Override(nullptr); }
    // A copied object would skip Override(this), but its destructor would still call
    // Override(nullptr) and end the replacement while the first object lives.
    FakeSystemInformation(const FakeSystemInformation&) = delete;

    // Set from the start, so that a test which doesn't care about the version gets 12.0.0.
    Host::OperatingSystemVersion operatingSystemVersion = {12, 0, 0};
    // An empty optional means that the machine gives no answer, which differs from an answer of 0.
    // A test fills in just what it needs.
    std::optional<std::string> processorBrand;
    std::optional<uint64_t> processorFrequency;
    std::optional<int> processorCount;
    std::optional<uint64_t> physicalMemory;
    std::optional<uint64_t> usedMemory;
    std::optional<uint64_t> processFootprint;
    std::optional<Host::Battery> internalBattery;
    std::string preferredLanguage;
    std::string platformUUID;
    std::string computerName;
    std::string computerModel;
    std::vector<Host::DisplayAdapter> displayAdapters;

    // Fields are read at the time of the call, so a test can change one between two questions.
    Host::OperatingSystemVersion GetOperatingSystemVersion() const override { return operatingSystemVersion; }
    std::optional<std::string> GetProcessorBrand() const override { return processorBrand; }
    std::optional<uint64_t> GetProcessorFrequency() const override { return processorFrequency; }
    std::optional<int> GetProcessorCount() const override { return processorCount; }
    std::optional<uint64_t> GetPhysicalMemory() const override { return physicalMemory; }
    std::optional<uint64_t> GetUsedMemory() const override { return usedMemory; }
    std::optional<uint64_t> GetProcessFootprint() const override { return processFootprint; }
    std::optional<Host::Battery> GetInternalBattery() const override { return internalBattery; }
    std::string GetPreferredLanguage() const override { return preferredLanguage; }
    std::string GetPlatformUUID() const override { return platformUUID; }
    std::string GetComputerName() const override { return computerName; }
    std::string GetComputerModel() const override { return computerModel; }
    std::vector<Host::DisplayAdapter> GetDisplayAdapters() const override { return displayAdapters; }
};
