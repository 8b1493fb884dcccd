#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

Shader* FindBuiltinShaderOrLog(const char* name)
{
    Shader* shader = GetShaderNameRegistry().FindShader(name);
    if (!shader)
        SubmitLogFormat(kError | kNoStackTrace, 0, "", 0,
                        "Shader \"%s\" not found. Make sure it is present in the Always Included Shaders list in "
                        "Graphics Settings.",
                        name);
    return shader;
}

void EnsureBuiltinShaderMaterial(const PPtr<Shader>& reference, PPtr<Material>& inoutMaterial, int32_t minPassCount)
{
    Shader* shader = reference;
    if (!shader)
        return;
    if (int32_t(shader->GetPassCount()) < minPassCount)
    {
        LogErrorObject(shader->GetInstanceID(), "This custom render path shader needs to have at least %i passes.",
                       minPassCount);
        return;
    }
    Material* material = inoutMaterial;
    if (!material)
        inoutMaterial = PPtr<Material>(Material::CreateMaterial(*shader, kHiddenAndNeverSaved));
    else if (material->GetShaderInstanceID() != shader->GetInstanceID())
        material->SetShader(shader);
}
