/*
 * Registers the functions through which scripts create constraints and read or change their
 * settings and sources. BindConstraintCalls is the entry: it takes the concrete classes one after
 * another and leaves what they share to the templates above it. Settings are bound straight to
 * getters and setters, while sources are converted between ConstraintSource, which refers to its
 * transform by PPtr, and ScriptingConstraintSource, which holds a script object. No state is kept
 * here; what scripts set goes directly to the constraint.
 */
#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Constraints/AimConstraint.h"
#include "Modules/Animation/Constraints/LookAtConstraint.h"
#include "Modules/Animation/Constraints/ParentConstraint.h"
#include "Modules/Animation/Constraints/PositionConstraint.h"
#include "Modules/Animation/Constraints/RotationConstraint.h"
#include "Modules/Animation/Constraints/ScaleConstraint.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Transform/Transform.h"

/// A ConstraintSource as scripts have it.
struct ScriptingConstraintSource
{
    // The order and size of the fields must match the struct in scripts, because elements of
    // script arrays are accessed directly as this type.
    ScriptingObjectPtr sourceTransform;
    float weight;
};
// An 8-byte reference and a 4-byte float make 12 bytes, padded to 16 so that the next array
// element is aligned again.
static_assert(sizeof(ScriptingConstraintSource) == 16);

static ConstraintSource ConstraintSourceFromScripting(const ScriptingConstraintSource& source)
{
    // The PPtr is built from the instance ID alone, so the transform itself isn't looked up here.
    return {PPtr<Transform>(GetInstanceIDFromScriptingWrapper(source.sourceTransform)), source.weight};
}

static void ConstraintSourceToScripting(const ConstraintSource& source, ScriptingConstraintSource& result)
{
    // The conversion looks the object up. When it finds none, scripts get a null reference but
    // still the weight, so the source keeps its place in the list.
    Transform* transform = source.sourceTransform;
    StoreScriptingReference(&result.sourceTransform, transform ? GetOrCreateScriptingWrapper(transform) : nullptr);
    result.weight = source.weight;
}

using SourceList = ListResults<ScriptingConstraintSource, "sources">;

static void FillConstraintSourceList(IConstraint& self, SourceList list)
{
    const dynamic_array<ConstraintSource>& sources = self.GetSources();
    // The list gets exactly as many elements as there are sources, so whatever the caller had in
    // it is overwritten or cut off.
    const ScriptingArrayPtr items = ResizeScriptingList(list.list, uint32_t(sources.size()));
    // The elements are fetched anew for each source instead of keeping a pointer, since the
    // conversion may create a wrapper in between.
    for (size_t i = 0; i < sources.size(); ++i)
        ConstraintSourceToScripting(sources[i], GetScriptingArrayElements<ScriptingConstraintSource>(items)[i]);
}

static void SetConstraintSourcesFromList(Required<IConstraint, "self"> self, SourceList list)
{
    // The whole list is converted into temporary memory first, so the constraint is changed by one
    // SetSources call and not source by source.
    dynamic_array<ConstraintSource> sources(kMemTempAlloc);
    for (const ScriptingConstraintSource& source : list.GetElements())
        sources.push_back(ConstraintSourceFromScripting(source));
    self->SetSources(sources);
}

/// Binds the properties that every constraint has.
template <class Class>
static void BindConstraint(const char* name)
{
    // Joins class and method to a name such as
    // "QuarnEngine.Animations.AimConstraint::AddSource_Injected". The joined string lives only
    // until BindInternalCall returns.
    const auto bind = [&](const char* method, auto function)
    { BindInternalCall((core::string(name) + "::" + method).c_str(), function); };

    // Only creation needs the concrete class. The other bindings here go through IConstraint and
    // are the same for every constraint.
    bind("Internal_Create", [](ScriptingObjectPtr wrapper) { CreateObjectForScript<Class>(wrapper); });
    BindProperty<&IConstraint::GetWeight, &IConstraint::SetWeight>(name, "weight");
    BindProperty<&IConstraint::GetActive, &IConstraint::SetActive>(name, "constraintActive");
    BindProperty<&IConstraint::GetIsLocked, &IConstraint::SetIsLocked>(name, "locked");
    bind("GetSourceCountInternal",
         [](Required<IConstraint, "self"> self) { return int32_t(self->GetSources().size()); });
    bind("GetSources", [](IConstraint& self, SourceList list) { FillConstraintSourceList(self, list); });
    bind("SetSourcesInternal",
         [](Required<IConstraint, "self"> self, SourceList list) { SetConstraintSourcesFromList(self, list); });
    // In the calls ending in _Injected, structs travel by reference: a source comes in as a const
    // reference, and one that is returned is written to a result parameter.
    bind("AddSource_Injected", [](IConstraint& self, const ScriptingConstraintSource& source)
         { return self.AddSource(ConstraintSourceFromScripting(source)); });
    bind("RemoveSourceInternal", [](IConstraint& self, int32_t index) { self.RemoveSource(index); });
    bind("GetSourceInternal_Injected", [](IConstraint& self, int32_t index, ScriptingConstraintSource& result)
         { ConstraintSourceToScripting(self.GetSource(index), result); });
    bind("SetSourceInternal_Injected", [](IConstraint& self, int32_t index, const ScriptingConstraintSource& source)
         { self.SetSource(index, ConstraintSourceFromScripting(source)); });
}

// Binds a constraint that has one value at rest and one offset. Scripts know these under names
// that differ by class, such as "scaleAtRest" or "rotationAtRest", so the caller passes the names
// while the accessors are those of SingleValueConstraint.
template <class Class>
static void BindSingleValueConstraint(const char* name, const char* atRest, const char* offset)
{
    BindConstraint<Class>(name);
    BindProperty<&SingleValueConstraint::GetAtRest, &SingleValueConstraint::SetAtRest>(name, atRest);
    BindProperty<&SingleValueConstraint::GetOffset, &SingleValueConstraint::SetOffset>(name, offset);
}

// Kept apart from BindSingleValueConstraint because look-at constraints have no axes property for
// scripts. The same accessors serve "translationAxis", "rotationAxis" and "scalingAxis".
static void BindAxes(const char* name, const char* axes)
{
    BindProperty<&SingleValueConstraint::GetAxes, &SingleValueConstraint::SetAxes>(name, axes);
}

static void BindParentConstraint()
{
// A macro and not a constant, because the bindings below append "::" and a method by joining
// string literals.
#define PARENT "QuarnEngine.Animations.ParentConstraint"
    using P = ParentConstraint;
    // Goes straight to the common part: a parent constraint has separate rest values and axes for
    // translation and rotation, and its offsets belong to single sources.
    BindConstraint<P>(PARENT);
    BindProperty<&P::GetTranslationAtRest, &P::SetTranslationAtRest>(PARENT, "translationAtRest");
    BindProperty<&P::GetRotationAtRest, &P::SetRotationAtRest>(PARENT, "rotationAtRest");
    BindProperty<&P::GetTranslationAxes, &P::SetTranslationAxes>(PARENT, "translationAxis");
    BindProperty<&P::GetRotationAxes, &P::SetRotationAxes>(PARENT, "rotationAxis");
    BindProperty<&P::GetTranslationOffsets, &P::SetTranslationOffsets>(PARENT, "translationOffsets");
    BindProperty<&P::GetRotationOffsets, &P::SetRotationOffsets>(PARENT, "rotationOffsets");
    // These members are bound without a lambda in between, so changing their parameters also
    // changes what scripts must pass.
    BindInternalCall<&P::GetTranslationOffset>(PARENT "::GetTranslationOffsetInternal_Injected");
    BindInternalCall<&P::SetTranslationOffset>(PARENT "::SetTranslationOffsetInternal_Injected");
    BindInternalCall<&P::GetRotationOffset>(PARENT "::GetRotationOffsetInternal_Injected");
    BindInternalCall<&P::SetRotationOffset>(PARENT "::SetRotationOffsetInternal_Injected");
}

void BindConstraintCalls()
{
#define AIM "QuarnEngine.Animations.AimConstraint"
#define LOOK_AT "QuarnEngine.Animations.LookAtConstraint"
    constexpr const char* kPosition = "QuarnEngine.Animations.PositionConstraint";
    constexpr const char* kRotation = "QuarnEngine.Animations.RotationConstraint";
    constexpr const char* kScale = "QuarnEngine.Animations.ScaleConstraint";
    BindSingleValueConstraint<PositionConstraint>(kPosition, "translationAtRest", "translationOffset");
    BindAxes(kPosition, "translationAxis");
    BindSingleValueConstraint<RotationConstraint>(kRotation, "rotationAtRest", "rotationOffset");
    BindAxes(kRotation, "rotationAxis");
    BindSingleValueConstraint<ScaleConstraint>(kScale, "scaleAtRest", "scaleOffset");
    BindAxes(kScale, "scalingAxis");

    using A = AimConstraint;
    BindSingleValueConstraint<A>(AIM, "rotationAtRest", "rotationOffset");
    BindAxes(AIM, "rotationAxis");
    BindProperty<&A::GetAimVector, &A::SetAimVector>(AIM, "aimVector");
    BindProperty<&A::GetUpVector, &A::SetUpVector>(AIM, "upVector");
    BindProperty<&A::GetWorldUpVector, &A::SetWorldUpVector>(AIM, "worldUpVector");
    BindProperty<&A::GetWorldUpObject, &A::SetWorldUpObject>(AIM, "worldUpObject");
    BindProperty<&A::GetWorldUpType, &A::SetWorldUpType>(AIM, "worldUpType");

    using L = LookAtConstraint;
    // There is no BindAxes call for this class, and the up object is switched by "useUpObject"
    // where aim constraints have "worldUpType".
    BindSingleValueConstraint<L>(LOOK_AT, "rotationAtRest", "rotationOffset");
    BindProperty<&L::GetRoll, &L::SetRoll>(LOOK_AT, "roll");
    BindProperty<&L::GetWorldUpObject, &L::SetWorldUpObject>(LOOK_AT, "worldUpObject");
    BindProperty<&L::GetUseUpObject, &L::SetUseUpObject>(LOOK_AT, "useUpObject");

    BindParentConstraint();
}
