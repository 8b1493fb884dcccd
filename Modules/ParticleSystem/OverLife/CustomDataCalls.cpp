/*
 * Lets scripts read and write the streams of the custom data module by stream and component index.
 * Getters and setters look up their target through FindStream or FindVector, which check the
 * indices and give null if there is nothing to use. Setters hand the result to ChangeField, which
 * makes the change or reports a missing system. Getters raise no exception of their own for a
 * missing system and answer with a default instead.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"

namespace
{
#define CUSTOM_DATA PARTICLE_SYSTEM "/CustomDataModule"
using Stream = CustomDataModule::Stream;

bool CheckIndex(const char* name, int32_t index, int32_t count, ScriptingExceptionPtr* exception)
{
    // A negative index becomes a huge unsigned number, so one comparison refuses both ends: -1
    // turns into 4294967295, which is not below 2.
    if (uint32_t(index) < uint32_t(count))
        return true;
    *exception = CreateIndexOutOfRangeException("%s (%d) is out of bounds (0-%d)", name, index, count - 1);
    return false;
}

/// Returns null without a system, or with an exception.
Stream* FindStream(const ParticleModuleStruct& module, int32_t stream, ScriptingExceptionPtr* exception)
{
    ParticleSystem* const system = module.Find();
    // The index is checked before the system, so a wrong one raises its exception even when there
    // is no system.
    return CheckIndex("stream", stream, CustomDataModule::kStreams, exception) && system
               ? &system->GetModules().customData.streams[stream]
               : nullptr;
}
MinMaxCurve* FindVector(const ParticleModuleStruct& module, int32_t stream, int32_t component,
                        ScriptingExceptionPtr* exception)
{
    Stream* const found = FindStream(module, stream, exception);
    // The exception is tested first, so that a wrong stream is not overwritten by a complaint
    // about the component. A wrong component is still reported without a system, because found is
    // tested last.
    return !*exception && CheckIndex("component", component, CustomDataModule::kComponents, exception) && found
               ? &found->vector[component]
               : nullptr;
}

/// Wrong indices come before a missing system.
template <class Field, class Change>
void ChangeField(const ParticleModuleStruct& module, Field* field, Change change, ScriptingExceptionPtr* exception)
{
    // A field that is not null was reached through the system, so Find can be dereferenced here. A
    // null field without an exception means that the indices were right and the system is missing.
    if (field)
        ChangeParticleSystem(*module.Find(), [&] { change(*field); });
    else if (!*exception)
        *exception = LiveParticleModuleStruct(module).CheckForScript();
}
} // namespace

static const ParticleInternalCalls s_Calls(
    []
    {
        BindInternalCall(CUSTOM_DATA "::GetMode_Injected",
                         [](const ParticleModuleStruct& module, int32_t stream, ScriptingExceptionPtr* exception)
                         {
                             const Stream* const found = FindStream(module, stream, exception);
                             // Without a system the mode reads as kDisabled, and no exception is
                             // set here.
                             return found ? found->mode : CustomDataModule::Mode::kDisabled;
                         });
        BindInternalCall(
            CUSTOM_DATA "::SetMode_Injected",
            [](const ParticleModuleStruct& module, int32_t stream, int32_t mode, ScriptingExceptionPtr* exception)
            {
                // Scripts pass the mode as a plain number. It is clamped to the values of Mode, so
                // 7 becomes kColor and -1 becomes kDisabled.
                const auto change = [mode](Stream& changed)
                { changed.mode = CustomDataModule::Mode(std::clamp(mode, 0, 2)); };
                ChangeField(module, FindStream(module, stream, exception), change, exception);
            });
        BindInternalCall(CUSTOM_DATA "::GetVectorComponentCount_Injected",
                         [](const ParticleModuleStruct& module, int32_t stream, ScriptingExceptionPtr* exception)
                         {
                             const Stream* const found = FindStream(module, stream, exception);
                             return found ? found->vectorComponentCount : 0;
                         });
        BindInternalCall(
            CUSTOM_DATA "::SetVectorComponentCount_Injected",
            [](const ParticleModuleStruct& module, int32_t stream, int32_t count, ScriptingExceptionPtr* exception)
            {
                // Must come before the lambda, which captures count by value. The range is 1 to 4,
                // so 0 is stored as 1.
                CustomDataModule::kComponentCountRange.Limit(count);
                const auto change = [count](Stream& changed) { changed.vectorComponentCount = count; };
                ChangeField(module, FindStream(module, stream, exception), change, exception);
            });
        BindInternalCall(CUSTOM_DATA "::GetVector_Injected",
                         [](const ParticleModuleStruct& module, int32_t stream, int32_t component,
                            ScriptingMinMaxCurve& value, ScriptingExceptionPtr* exception)
                         {
                             const MinMaxCurve* const found = FindVector(module, stream, component, exception);
                             // After a wrong index value is left as it was; without a system it
                             // gets the default curve.
                             if (!*exception)
                                 found ? found->CopyToScript(value) : CopyDefaultCurveToScript(value);
                         });
        BindInternalCall(CUSTOM_DATA "::SetVector_Injected",
                         [](const ParticleModuleStruct& module, int32_t stream, int32_t component,
                            const ScriptingMinMaxCurve& value, ScriptingExceptionPtr* exception)
                         {
                             // Holds value by reference, so the change has to run before this call
                             // returns.
                             const auto change = [&value](MinMaxCurve& curve) { curve.AssignFromScript(value); };
                             ChangeField(module, FindVector(module, stream, component, exception), change, exception);
                         });
        BindInternalCall(CUSTOM_DATA "::GetColor_Injected",
                         [](const ParticleModuleStruct& module, int32_t stream, ScriptingMinMaxGradient& value,
                            ScriptingExceptionPtr* exception)
                         {
                             const Stream* const found = FindStream(module, stream, exception);
                             // As with curves, only a wrong index leaves value untouched.
                             if (!*exception)
                                 found ? found->color.CopyToScript(value) : CopyDefaultGradientToScript(value);
                         });
        BindInternalCall(CUSTOM_DATA "::SetColor_Injected",
                         [](const ParticleModuleStruct& module, int32_t stream, const ScriptingMinMaxGradient& value,
                            ScriptingExceptionPtr* exception)
                         {
                             const auto change = [&value](Stream& changed) { changed.color.AssignFromScript(value); };
                             ChangeField(module, FindStream(module, stream, exception), change, exception);
                         });
    });
