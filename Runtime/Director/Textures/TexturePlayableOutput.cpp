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

/// Timelines have a playable above all their tracks, which has no picture of its own: each port lets one track through.
static RenderTexture* FindPicture(const Playable* playable, int32_t port)
{
    int32_t stepsLeft = playable->GetGraph()->GetPlayableCount(); // scripts may just have led them back to themselves
    while (playable && playable->IsPassthrough() && playable->GetInputCount() > 0 && stepsLeft-- > 0)
    {
        const bool hasPort = uint32_t(port) < uint32_t(playable->GetInputCount());
        const PlayableInput& input = playable->GetInputs()[hasPort ? port : 0];
        playable = input.source;
        port = input.sourcePort;
    }
    return playable ? TexturePlayable::GetOutputTexture(*playable) : nullptr;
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
    if (RenderTexture* picture = FindPicture(source, GetSourceOutputPort()))
        CopyPicture(*picture, *target);
    else
        target->ClearToBlack();
}
