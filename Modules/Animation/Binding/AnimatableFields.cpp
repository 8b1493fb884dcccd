/*
 * Builds tables that lead from the hash of a property's path to where the field lies in an object
 * and what kind of value it holds. A type tree is generated for the object, the builder walks it
 * while hashing the paths, and the result is sorted so that Find can search by halves. For scripts
 * the walk also follows the script's classes, which supply attributes, enums and object references
 * that the tree alone doesn't tell. A null class or field is passed along and ends up as "not
 * found".
 */
#include "Modules/Animation/Binding/AnimatableFields.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Serialize/RunningTypeTree.h"
#include "Runtime/Serialize/TypeTree.h"

#include <algorithm>

static ScriptingFieldPtr FindField(ScriptingClassPtr scriptClass, const char* name)
{
    return scriptClass ? scripting_class_get_field_from_name(scriptClass, name) : nullptr;
}

static ScriptingClassPtr GetFieldClass(ScriptingFieldPtr field)
{
    return field ? scripting_type_get_class_or_element_class(scripting_field_get_type(field)) : nullptr;
}

static bool HasAttribute(ScriptingFieldPtr field, ScriptingClassPtr attribute)
{
    return attribute && scripting_field_has_attribute(field, attribute);
}

static bool IsDiscrete(ScriptingFieldPtr field)
{
    constexpr int kInt32 = 8, kValueType = 17;
    const int type = scripting_type_get_type(scripting_field_get_type(field));
    // An enum is discrete by itself, while a plain int needs the attribute.
    return (type == kInt32 || type == kValueType) &&
           (scripting_class_is_enum(GetFieldClass(field)) ||
            HasAttribute(field, GetAnimationScriptingClasses().discreteEvaluationAttribute));
}

bool IsDiscreteField(ScriptingClassPtr scriptClass, core::string_ref path)
{
    // The path "a.b.c" is tried whole, then as "b.c" in the class of a, then as "c" in the class
    // of b. An unknown part makes the class null, so no later lookup succeeds; each turn drops a
    // part, so the loop ends.
    for (;;)
    {
        const core::string whole(path, kMemTempAlloc);
        if (const ScriptingFieldPtr field = FindField(scriptClass, whole.c_str()))
            return IsDiscrete(field);
        const size_t dot = path.find('.');
        if (dot == core::string_ref::npos)
            return false;
        const core::string first(path.substr(0, dot), kMemTempAlloc);
        scriptClass = GetFieldClass(FindField(scriptClass, first.c_str()));
        path = path.substr(dot + 1);
    }
}

static AnimatedPropertyKind GetAnimatablePropertyKind(const TypeTreeIterator& node)
{
    if (node->m_MetaFlag & kMetaNotAnimatable)
        return kUnbound;
    const core::string_ref type = node.Type();
    if (type == "float")
        return kFloatField;
    // A bool may be stored under the type UInt8; only the flag tells it from a number, which
    // cannot be animated here.
    if (type == "bool" || (type == "UInt8" && node->m_MetaFlag & kMetaBool))
        return kBoolField;
    return type == "int" ? kIntField : kUnbound;
}

class AnimatableFieldTable::Builder
{
public:
    explicit Builder(bool isScript) : m_IsScript(isScript) {}

    /// `state` is the running hash of the parent's path. The class is that of the parent's value, if it is known.
    void AddChildren(const TypeTreeIterator& parent, uint32_t state, bool isAtTop, ScriptingClassPtr scriptClass)
    {
        for (TypeTreeIterator node = parent.Children(); node; node = node.Next())
        {
            const core::string_ref name = node.Name();
            // A state that is still at its beginning means there is no parent path, hence no dot.
            // Children continue from the unfinished state, so the child b of a gets the same hash
            // as the whole text "a.b", without the path ever being put together.
            uint32_t nodeState = state == CRC32Begin() ? state : CRC32Update(state, ".", 1);
            nodeState = CRC32Update(nodeState, name.data(), name.size());
            const ScriptingFieldPtr field = FindField(scriptClass, node.Name());
            Add(node, CRC32End(nodeState), isAtTop, field);
            // Goes on whatever Add decided: a struct has no kind of its own, but its members may.
            AddChildren(node, nodeState, false, GetFieldClass(field));
        }
    }

    AnimatableFieldTable Finish()
    {
        // Find relies on this order. The sort is stable, so of fields with equal hashes the one
        // visited first stays first and is the one found. The table is moved out, so a builder can
        // finish only once.
        std::stable_sort(m_Table.m_Fields.begin(), m_Table.m_Fields.end(),
                         [](const AnimatableField& a, const AnimatableField& b) { return a.attribute < b.attribute; });
        return std::move(m_Table);
    }

private:
    void Add(const TypeTreeIterator& node, uint32_t attribute, bool isAtTop, ScriptingFieldPtr field)
    {
        constexpr int32_t kNoOffset = -1;
        const int32_t offset = node.ByteOffset();
        AnimatedPropertyKind kind = GetAnimatablePropertyKind(node);
        if (!m_IsScript)
        {
            if (kind != kUnbound && offset >= 0)
                m_Table.m_Fields.push_back({attribute, offset, kind, nullptr});
            return;
        }

        if (field && HasAttribute(field, GetAnimationScriptingClasses().notKeyableAttribute))
            return;
        if (kind != kUnbound)
        {
            // Offsets into the script object have the top bit set, which makes them negative;
            // 0x80000018 becomes 24 below. As -1 has that bit too, it must be turned away before
            // the mask is applied.
            if (offset >= 0 || offset == kNoOffset) // not in the script object
                return;
            if (kind == kIntField && field && IsDiscrete(field))
                kind = kDiscreteIntField;
            m_Table.m_Fields.push_back({attribute, offset & 0x7FFFFFFF, kind, nullptr});
        }
        else if (isAtTop && field)
        {
            const ScriptingClassPtr fieldClass = GetFieldClass(field);
            const NativeTypeRecord* type = fieldClass ? GetNativeTypeBoundToClass(fieldClass) : nullptr;
            if (type && type != &Object::GetClassType() && type != &MonoBehaviour::GetClassType())
                m_Table.m_Fields.push_back({attribute, int32_t(scripting_field_get_offset(field)), kObjectField, type});
        }
    }

    AnimatableFieldTable m_Table;
    bool m_IsScript;
};

AnimatableFieldTable AnimatableFieldTable::ForNativeObject(Object& object)
{
    TypeTree tree;
    GenerateTypeTree(object, 0, tree);
    Builder builder(false);
    builder.AddChildren(tree.Root(), CRC32Begin(), true, nullptr);
    return builder.Finish();
}

AnimatableFieldTable AnimatableFieldTable::ForScript(Object& component, ScriptingClassPtr scriptClass)
{
    TypeTree tree;
    GenerateTypeTree(component, 0, tree);
    Builder builder(true);
    builder.AddChildren(tree.Root(), CRC32Begin(), true, scriptClass);
    return builder.Finish();
}

AnimatableFieldTable AnimatableFieldTable::ForReferencedObject(ScriptingObjectPtr object, int64_t referenceID)
{
    TypeTree tree;
    GenerateTypeTreeForManagedObject(object, 0, tree);
    // The hash starts behind this prefix, so a field "speed" of reference 7 is found under
    // "managedReferences[7].speed". The state is no longer at its beginning, which is why
    // AddChildren adds the dot.
    const core::string prefix = core::Format("managedReferences[%lld]", static_cast<long long>(referenceID));
    Builder builder(true);
    builder.AddChildren(tree.Root(), CRC32Update(CRC32Begin(), prefix.data(), prefix.size()), true,
                        scripting_object_get_class(object));
    return builder.Finish();
}

const AnimatableField* AnimatableFieldTable::Find(uint32_t attribute) const
{
    const AnimatableField* field =
        std::lower_bound(m_Fields.begin(), m_Fields.end(), attribute,
                         [](const AnimatableField& other, uint32_t hash) { return other.attribute < hash; });
    // The search gives the first hash that isn't smaller, which may be the end or another field's,
    // so both are checked. The pointer leads into the table and is good only as long as the
    // table's fields stay.
    return field != m_Fields.end() && field->attribute == attribute ? field : nullptr;
}

const NativeTypeRecord* GetValueTypeOfField(const AnimatableField& field, bool isPPtrCurve)
{
    // Curve and field must agree: an object curve on a float gives null, and so does a number
    // curve on an object field, through the default below.
    if (isPPtrCurve)
        return field.kind == kObjectField ? field.objectClass : nullptr;
    switch (field.kind)
    {
    case kFloatField:
        return &GetValueType(kFloatType);
    case kBoolField:
        return &GetValueType(kBoolType);
    case kIntField:
    case kDiscreteIntField:
        return &GetValueType(kIntType);
    default:
        return nullptr;
    }
}
