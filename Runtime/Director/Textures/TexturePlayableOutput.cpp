#include "Runtime/Director/Textures/TexturePlayableOutput.h"

#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Director/Textures/CopyPicture.h"
#include "Runtime/Director/Textures/TexturePlayable.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

ScriptingClassPtr TexturePlayableOutput::GetScriptingType() const
{
    return GetCoreScriptingClasses().TexturePlayableOutput;
}

void TexturePlayableOutput::RegisterEvaluation(dynamic_array<ProcessEntry>& entries)
{
    entries.push_back({&EvaluateAll, kDirectorRenderImage});
}

void TexturePlayableOutput::BindTarget(Object* target)
{
    SetTarget(dynamic_object_cast<RenderTexture>(target));
}

RenderTexture* TexturePlayableOutput::GetTarget() const
{
    return m_Target;
}

void TexturePlayableOutput::Cleanup()
{
    if (RenderTexture* target = m_Target)
        target->ClearToBlack();
}

void TexturePlayableOutput::EvaluateAll(std::span<PlayableOutput* const> outputs)
{
    for (PlayableOutput* output : outputs)
        static_cast<TexturePlayableOutput*>(output)->Evaluate();
}

void TexturePlayableOutput::Evaluate()
{
    if (!GetTarget() || !GetSourcePlayable())
        return;
    ProcessSource(true);
    // Scripts may have run, and destroyed either.
    const Playable* source = GetSourcePlayable();
    RenderTexture* target = m_Target;
    if (!source || !target)
        return;
    if (RenderTexture* picture = TexturePlayable::GetOutputTexture(*source))
        CopyPicture(*picture, *target);
    else
        target->ClearToBlack();
}
