/*
 * Checks properties, buffers and event attributes of the first visual effect in the scene. There
 * must be one, with a float "Rate" of 20 and a buffer property "Points" that is not set.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/VisualEffects.h"

using namespace QuarnEngine;
using namespace QuarnEngine::VFX;

namespace
{
void Values()
{
    VisualEffect* const effect = (*VFXManager::GetComponents())[0];
    const int32_t rate = Shader::PropertyToID("Rate"), points = Shader::PropertyToID("Points");
    Expect(effect->HasFloat(rate) && !effect->HasFloat(points));
    Expect(effect->GetFloat(rate) == 20);
    effect->SetFloat(rate, 5);
    effect->SetVector3(rate, {1, 2, 3}); // says that it is none
    // The vector of the wrong type has changed nothing.
    Expect(effect->GetFloat(rate) == 5);
    // Drops the value set here, so that the 20 from before shows again.
    effect->ResetOverride(rate);
    Expect(effect->GetFloat(rate) == 20);

    Expect(!effect->GetGraphicsBuffer(points));
    auto* const buffer = New<GraphicsBuffer>(GraphicsBuffer::kRaw, 4, 4);
    effect->SetGraphicsBuffer(points, buffer);
    GraphicsBuffer* const other = effect->GetGraphicsBuffer(points);
    // The getter returns a new object around the same native buffer, which is why each one
    // obtained is disposed of separately.
    Expect(other != buffer && other->m_Ptr == buffer->m_Ptr);
    buffer->Dispose();
    other->Dispose();
    effect->GetGraphicsBuffer(points)->Dispose();
}

void Asset()
{
    VisualEffectAsset* const asset = (*VFXManager::GetComponents())[0]->GetAsset();
    auto* const names = New<System::List<System::String*>>();
    asset->GetEvents(names);
    Expect(names->Count() == 0 && !asset->HasSystem(Shader::PropertyToID("Sparks")));

    auto* const attribute = New<VFXEventAttribute>(asset);
    const int32_t position = Shader::PropertyToID("position");
    attribute->SetVector3(position, {1, 2, 3}); // it has none
    // Reading an attribute that isn't there gives zeros and no exception.
    Expect(!attribute->HasFloat(position) && attribute->GetVector3(position).z == 0);
    attribute->Dispose();
    // A second Dispose must do nothing.
    attribute->Dispose();
}

const auto s_Checks =
    Class<void>("Game.VisualEffectCalls").StaticMethod("Values", &Values).StaticMethod("Asset", &Asset);
} // namespace
