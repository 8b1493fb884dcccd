#include "Runtime/Director/Textures/CameraPlayable.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Director/Textures/CopyPicture.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

Camera* CameraPlayable::GetCamera() const
{
    return m_Camera;
}

void CameraPlayable::ProcessFrame(int32_t port, const PlayableFrameInfo& frame)
{
    const Camera* camera = m_Camera;
    RenderTexture* source = camera ? camera->GetCurrentTargetTexture() : nullptr;
    if (!source)
        return;
    if (RenderTexture* picture = GetOrCreateOutputTexture(source->GetDataWidth(), source->GetDataHeight()))
        CopyPicture(*source, *picture);
}

ScriptingClassPtr CameraPlayable::GetScriptingType() const
{
    return GetCoreScriptingClasses().CameraPlayable;
}
