/*
 * Keeps one global pointer for each module interface, with a getter and a setter. The first macro
 * serves interfaces with a single source, whose setter just replaces the pointer. The second
 * serves interfaces with two sources: a flag remembers that the plain setter gave an object, and
 * the `OfDevice` setter then does nothing. SetVRDeviceInterface feeds these from one device
 * object. Nothing here owns or deletes an object, so whoever publishes one must set null before
 * destroying it, or the getters go on returning the old address.
 */
#pragma once

#include <type_traits>

// How the engine reaches modules that a build may leave out. Each publishes one object here while it runs; everyone
// else asks for it, and does without when there is none:
//
//     if (PhysicsModuleInterface* physics = GetPhysicsModuleInterface())
//         physics->SyncTransformsIfAutomatic();
//
// The classes are defined beside their callers, in "Runtime/", and implemented by the modules. Main thread only, for
// changes.
#define ENGINE_MODULE_INTERFACE(Interface)                                                                             \
    class Interface;                                                                                                   \
    inline Interface* s_##Interface = nullptr;                                                                         \
    inline Interface* Get##Interface()                                                                                 \
    {                                                                                                                  \
        return s_##Interface;                                                                                          \
    }                                                                                                                  \
    inline void Set##Interface(Interface* object)                                                                      \
    {                                                                                                                  \
        s_##Interface = object;                                                                                        \
    }

// For WindModuleInterface, for example, the macro makes s_WindModuleInterface,
// GetWindModuleInterface and SetWindModuleInterface. The class is only declared here, so a caller
// needs its full definition before calling a method on the result. `inline` gives the whole
// program one pointer; with `static`, each source file would have its own and miss what a module
// has set in another.
ENGINE_MODULE_INTERFACE(AnalyticsInterface)
ENGINE_MODULE_INTERFACE(AnimationModuleInterface)
ENGINE_MODULE_INTERFACE(AssetBundleModuleInterface)
ENGINE_MODULE_INTERFACE(AudioModuleInterface)
ENGINE_MODULE_INTERFACE(AvatarBuilderState)
ENGINE_MODULE_INTERFACE(ClothModuleInterface)
ENGINE_MODULE_INTERFACE(ClusterRendererInterface)
ENGINE_MODULE_INTERFACE(DSPGraphModuleInterface)
ENGINE_MODULE_INTERFACE(GlobalIlluminationInterface)
ENGINE_MODULE_INTERFACE(IMGUIModuleInterface)
ENGINE_MODULE_INTERFACE(InputSystemInterface)
ENGINE_MODULE_INTERFACE(OcclusionCullingInterface)
ENGINE_MODULE_INTERFACE(ParticleSystemInterface)
ENGINE_MODULE_INTERFACE(Physics2DModuleInterface)
ENGINE_MODULE_INTERFACE(PhysicsModuleInterface)
ENGINE_MODULE_INTERFACE(PhysicsQueryInterface)
ENGINE_MODULE_INTERFACE(ScreenCaptureModuleInterface)
ENGINE_MODULE_INTERFACE(TerrainModuleInterface)
ENGINE_MODULE_INTERFACE(TerrainPhysicsModuleInterface)
ENGINE_MODULE_INTERFACE(TextRenderingModuleInterface)
ENGINE_MODULE_INTERFACE(UIRenderingInterface)
ENGINE_MODULE_INTERFACE(UIToolkitModuleInterface)
ENGINE_MODULE_INTERFACE(VehiclesModuleInterface)
ENGINE_MODULE_INTERFACE(VFXModuleInterface)
ENGINE_MODULE_INTERFACE(VirtualTexturingModuleInterface)
ENGINE_MODULE_INTERFACE(WindModuleInterface)
ENGINE_MODULE_INTERFACE(XRDisplayTextureInterface)
ENGINE_MODULE_INTERFACE(XRPreInitInterface)
ENGINE_MODULE_INTERFACE(XRRenderInterface)
#undef ENGINE_MODULE_INTERFACE

// The VR device also serves these four interfaces, from which it derives. The XR display takes over any of them while
// it runs: what it has set stays when a device comes or goes, until it sets null.
#define ENGINE_VR_DEVICE_INTERFACE(Interface)                                                                          \
    class Interface;                                                                                                   \
    inline Interface* s_##Interface = nullptr;                                                                         \
    inline bool s_Is##Interface##Overridden = false;                                                                   \
    inline Interface* Get##Interface()                                                                                 \
    {                                                                                                                  \
        return s_##Interface;                                                                                          \
    }                                                                                                                  \
    inline void Set##Interface(Interface* object)                                                                      \
    {                                                                                                                  \
        s_##Interface = object;                                                                                        \
        s_Is##Interface##Overridden = object != nullptr;                                                               \
    }                                                                                                                  \
    inline void Set##Interface##OfDevice(Interface* object)                                                            \
    {                                                                                                                  \
        if (!s_Is##Interface##Overridden)                                                                              \
            s_##Interface = object;                                                                                    \
    }

ENGINE_VR_DEVICE_INTERFACE(XRSettingsInterface)
ENGINE_VR_DEVICE_INTERFACE(XRDeviceInfoInterface)
ENGINE_VR_DEVICE_INTERFACE(XRStartupInterface)
ENGINE_VR_DEVICE_INTERFACE(XRCaptureInterface)
#undef ENGINE_VR_DEVICE_INTERFACE

class VRDeviceInterface;
// Written out by hand instead of with the first macro, because the setter of this one must also
// pass the object on.
inline VRDeviceInterface* s_VRDeviceInterface = nullptr;
inline VRDeviceInterface* GetVRDeviceInterface()
{
    return s_VRDeviceInterface;
}
/// A template because only the caller has seen the class.
template <class Device = VRDeviceInterface>
void SetVRDeviceInterface(std::type_identity_t<Device>* device)
{
    // This pointer has no override flag, so it changes even while the XR display holds some of the
    // interfaces below. `std::type_identity_t` stops `Device` from being deduced from the
    // argument: it stays VRDeviceInterface by default, which lets a caller pass a plain `nullptr`.
    s_VRDeviceInterface = device;
    // Each of these calls converts the pointer to another base, which may shift the address, so
    // the class must be complete where the template is used. Say the XR display has set
    // XRSettingsInterface to A. Setting device D leaves A there and puts D into the other three;
    // setting a null device clears those three and still leaves A. Once the XR display sets null,
    // that getter returns null until a device is set again.
    SetXRSettingsInterfaceOfDevice(device);
    SetXRDeviceInfoInterfaceOfDevice(device);
    SetXRStartupInterfaceOfDevice(device);
    SetXRCaptureInterfaceOfDevice(device);
}
