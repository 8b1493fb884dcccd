#pragma once

#include <cstdint>

class Matrix4x4f;

/// Pairs of matrices that an XR plug-in knows, of two kinds. False, with the matrices as they were, when there is none.
class XRProviderMatrixHookInterface
{
public:
    virtual bool QueryFirstMatrices(uint64_t argument, Matrix4x4f& first, Matrix4x4f& second) = 0;
    virtual bool QuerySecondMatrices(uint64_t argument, Matrix4x4f& first, Matrix4x4f& second) = 0;

protected:
    ~XRProviderMatrixHookInterface() = default;
};

// It is set in the same way as the pointers in ModuleInterfaces.h
inline XRProviderMatrixHookInterface* s_XRProviderMatrixHookInterface = nullptr;
inline XRProviderMatrixHookInterface* GetXRProviderMatrixHookInterface()
{
    return s_XRProviderMatrixHookInterface;
}
inline void SetXRProviderMatrixHookInterface(XRProviderMatrixHookInterface* object)
{
    s_XRProviderMatrixHookInterface = object;
}
