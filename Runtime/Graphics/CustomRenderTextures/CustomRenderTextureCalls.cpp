#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/CustomRenderTextures/CustomRenderTexture.h"
#include "Runtime/Graphics/CustomRenderTextures/CustomRenderTextureManager.h"
#include "Runtime/Graphics/TextureAccess.h"
#include "Runtime/Shaders/Material.h"

#define TEXTURE "QuarnEngine.CustomRenderTexture"

static void Create(ScriptingObjectPtr wrapper)
{
    const auto initialize = [](CustomRenderTexture& texture)
    {
        texture.SetCreatedFromScript();
        return true;
    };
    CreateTextureForScript<CustomRenderTexture>(wrapper, initialize);
}

static const CoreInternalCalls s_Calls(
    []
    {
        using T = CustomRenderTexture;
        BindInternalCall<&Create>(TEXTURE "::Internal_CreateCustomRenderTexture");
        BindInternalCall<&T::TriggerUpdate>(TEXTURE "::TriggerUpdate");
        BindInternalCall<&T::TriggerInitialization>(TEXTURE "::TriggerInitialization");
        BindInternalCall<&T::EnsureDoubleBufferConsistency>(TEXTURE "::EnsureDoubleBufferConsistency");
        BindInternalCall<&T::GetDoubleBufferRenderTexture>(TEXTURE "::GetDoubleBufferRenderTexture");

        BindProperty<&T::GetMaterial, &T::SetMaterial>(TEXTURE, "material");
        BindProperty<&T::GetShaderPass, &T::SetShaderPass>(TEXTURE, "shaderPass");
        BindProperty<&T::GetUpdateMode, &T::SetUpdateMode>(TEXTURE, "updateMode");
        BindProperty<&T::GetUpdatePeriod, &T::SetUpdatePeriod>(TEXTURE, "updatePeriod");
        BindProperty<&T::GetCubemapFaceMask, &T::SetCubemapFaceMask>(TEXTURE, "cubemapFaceMask");
        BindProperty<&T::IsDoubleBuffered, &T::SetDoubleBuffered>(TEXTURE, "doubleBuffered");

        BindProperty<&T::GetInitializationMode, &T::SetInitializationMode>(TEXTURE, "initializationMode");
        BindProperty<&T::GetInitializationSource, &T::SetInitializationSource>(TEXTURE, "initializationSource");
        BindProperty<&T::GetInitializationTexture, &T::SetInitializationTexture>(TEXTURE, "initializationTexture");
        BindProperty<&T::GetInitializationMaterial, &T::SetInitializationMaterial>(TEXTURE, "initializationMaterial");
        BindInternalCall<&T::GetInitializationColor>(TEXTURE "::get_initializationColor_Injected");
        BindInternalCall<&T::SetInitializationColor>(TEXTURE "::set_initializationColor_Injected");

        BindProperty<&T::GetUpdateZoneSpace, &T::SetUpdateZoneSpace>(TEXTURE, "updateZoneSpace");
        BindProperty<&T::GetWrapUpdateZones, &T::SetWrapUpdateZones>(TEXTURE, "wrapUpdateZones");
        BindInternalCall(TEXTURE "::GetUpdateZonesInternal",
                         [](T& self, ListResults<UpdateZoneInfo, "updateZones"> list)
                         { list.Fill(self.GetUpdateZones()); });
        BindInternalCall<&T::SetUpdateZones>(TEXTURE "::SetUpdateZonesInternal");
        BindInternalCall(TEXTURE "::ClearUpdateZones", [](T& self) { self.SetUpdateZones({}); });

        BindInternalCall("QuarnEngine.CustomRenderTextureManager::GetAllCustomRenderTextures",
                         [](ListResults<T, "currentCustomRenderTextures"> list)
                         { list.Fill(GetCustomRenderTextureManager().GetTextures()); });
    });
