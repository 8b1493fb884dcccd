#include "Modules/XR/XRProviderServices.h"

#include "Modules/XR/XRResult.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Modules/XRProviderMatrixHookInterface.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

#include <utility>

namespace
{
/// The functions that a plug-in registers.
struct MatrixProvider
{
    void* userData = nullptr;
    uint32_t (*Query)(void* userData, uint32_t selector, uint64_t argument, Matrix4x4f* first,
                      Matrix4x4f* second) = nullptr;
    void (*Release)(void* userData) = nullptr;
};

class XRProviderMatrixHook : public XRProviderMatrixHookInterface
{
public:
    bool QueryFirstMatrices(uint64_t argument, Matrix4x4f& first, Matrix4x4f& second) override
    {
        return QueryMatrices(0, argument, first, second);
    }
    bool QuerySecondMatrices(uint64_t argument, Matrix4x4f& first, Matrix4x4f& second) override
    {
        return QueryMatrices(1, argument, first, second);
    }

    XRResult Register(const MatrixProvider* provider)
    {
        if (!provider)
            return kXRInvalidArguments;
        if (m_IsRegistered)
            return kXRFailure;
        m_Provider = *provider;
        m_IsRegistered = true;
        return kXRSuccess;
    }
    XRResult Unregister()
    {
        const MatrixProvider provider = std::exchange(m_Provider, {});
        if (std::exchange(m_IsRegistered, false) && provider.Release)
            provider.Release(provider.userData);
        return kXRSuccess;
    }

private:
    bool QueryMatrices(uint32_t selector, uint64_t argument, Matrix4x4f& first, Matrix4x4f& second) const
    {
        Matrix4x4f given[2] = {Matrix4x4f::identity, Matrix4x4f::identity};
        if (!m_Provider.Query || m_Provider.Query(m_Provider.userData, selector, argument, &given[0], &given[1]) != 0)
            return false;
        second = given[0]; // plug-ins have them the other way round
        first = given[1];
        return true;
    }

    bool m_IsRegistered = false;
    MatrixProvider m_Provider;
};
XRProviderMatrixHook s_Hook;

/// The interface for plug-ins.
struct MatrixHookInterfaceTable
{
    XRResult (*Register)(const MatrixProvider* provider);
    XRResult (*Unregister)();
};
MatrixHookInterfaceTable s_Table = {[](const MatrixProvider* provider) { return s_Hook.Register(provider); },
                                    [] { return s_Hook.Unregister(); }};

void Release()
{
    s_Hook.Unregister();
}
} // namespace

void StartXRProviderMatrixHook()
{
    GetPluginInterfaceTable().registerInterfaceByHalves(0x948B6FAC244940B8, 0xBD3694B723941588, &s_Table);
    GlobalCallbacks::Get().playerCleanup.Register(&Release);
    SetXRProviderMatrixHookInterface(&s_Hook);
}

void StopXRProviderMatrixHook()
{
    Release();
    GlobalCallbacks::Get().playerCleanup.Unregister(&Release);
    SetXRProviderMatrixHookInterface(nullptr);
}
