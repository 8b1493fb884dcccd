#pragma once

#include "Runtime/Modules/XRPreInitInterface.h"
#include "Runtime/Threads/Mutex.h"

/// The answers of an XR runtime. Part of the interface for plug-ins.
struct XRPreInitProvider
{
    void* userData = nullptr;
    bool (*GetFlags)(void* userData, uint64_t* flags) = nullptr;
    uint32_t (*QueryValue)(void* userData, uint32_t selector, uint64_t argument, uint64_t* value) = nullptr;
    bool (*QueryText1)(void* userData, uint32_t capacity, uint32_t* count, char* buffer) = nullptr;
    bool (*QueryText2)(void* userData, uint32_t capacity, uint32_t* count, char* buffer) = nullptr;
};

/// Loads the library that "xrsdk-pre-init-library" names in "boot.config", before there is a graphics device. The
/// library, or any plug-in, may register a provider.
class XRPreInit : public XRPreInitInterface
{
public:
    XRPreInit();
    ~XRPreInit();

    bool GetPreInitFlags(uint64_t* flags) override;
    uint32_t QueryPreInitValue(uint32_t selector, uint64_t argument, uint64_t* value) override;
    bool QueryPreInitText1(uint32_t capacity, uint32_t* count, char* buffer) override;
    bool QueryPreInitText2(uint32_t capacity, uint32_t* count, char* buffer) override;
    bool HasPreInitLibrary() override;

    void SetProvider(const XRPreInitProvider& provider);

private:
    using QueryText = bool (*)(void* userData, uint32_t capacity, uint32_t* count, char* buffer);
    bool Query(QueryText XRPreInitProvider::*query, uint32_t capacity, uint32_t* count, char* buffer);

    Mutex m_Mutex; // also while the provider answers
    XRPreInitProvider m_Provider;
};
