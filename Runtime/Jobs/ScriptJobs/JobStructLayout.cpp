/*
 * Walks through the fields of a job struct and the structs inside it, and notes the byte offsets
 * that need handling when the job runs: thread indices, references to clear, deferred lists and
 * owned buffers. AnalyseFields and AnalyseField call each other to go deeper, adding up offsets
 * and handing read and write marks down. Native containers get further checks, some of which look
 * up a field by its name. The first broken rule leaves a message in the layout and ends the walk,
 * so after an error the lists may be only partly filled.
 */
#include "Runtime/Jobs/ScriptJobs/JobStructLayout.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"

#include <string_view>

namespace
{
// Element types of the scripting runtime.
constexpr int kFirstPrimitive = 0x02;
constexpr int kLastPrimitive = 0x0d;
constexpr int kInt32 = 0x08;
constexpr int kPointer = 0x0f;
constexpr int kNativeInt = 0x18;
constexpr int kNativeUnsignedInt = 0x19;

// The runtime counts from the start of a boxed object, but a job struct is handled as bare bytes.
// Without the header, a field right behind it gets offset 0.
uint32_t GetOffsetInStruct(ScriptingFieldPtr field)
{
    return uint32_t(scripting_field_get_offset(field) - kScriptingObjectHeaderSize);
}

ScriptingClassPtr GetFieldClass(ScriptingFieldPtr field)
{
    return scripting_type_get_class_or_element_class(scripting_field_get_type(field));
}

/// Numbers, enumerations and addresses: nothing to look into.
bool IsPlainValue(ScriptingFieldPtr field)
{
    const int type = scripting_type_get_type(scripting_field_get_type(field));
    if ((type >= kFirstPrimitive && type <= kLastPrimitive) || type == kPointer || type == kNativeInt ||
        type == kNativeUnsignedInt)
        return true;
    // An enumeration does not have the type code of the number it holds, so its class has to be
    // asked.
    const ScriptingClassPtr fieldClass = GetFieldClass(field);
    const CommonScriptingClasses& common = GetCommonScriptingClasses();
    return scripting_class_is_enum(fieldClass) || fieldClass == common.intPtr || fieldClass == common.gcHandle;
}

/// Adds the field's offset to `offset`. Looks into the structs inside as well.
bool FindFieldOffset(ScriptingClassPtr structClass, std::string_view name, uint32_t& offset)
{
    dynamic_array<ScriptingFieldPtr> fields;
    scripting_class_get_fields_list(structClass, fields);
    for (const ScriptingFieldPtr field : fields)
    {
        // Static fields take no room in the struct. A struct may also have a static field of its
        // own type, and looking into that would never end.
        if (IsStaticScriptingField(field))
            continue;
        const uint32_t fieldOffset = offset + GetOffsetInStruct(field);
        if (name == scripting_field_get_name(field))
        {
            offset = fieldOffset;
            return true;
        }
        // The search works on a copy, so a failed look into one struct leaves `offset` as it was
        // for the next field. For a struct at 16, a field at 8 in it and a match at 4 in that, the
        // result is 28. Fields are searched in order and in depth, so a match inside an earlier
        // field wins over a later direct one.
        uint32_t innerOffset = fieldOffset;
        if (!IsPlainValue(field) && scripting_class_is_valuetype(GetFieldClass(field)) &&
            FindFieldOffset(GetFieldClass(field), name, innerOffset))
        {
            offset = innerOffset;
            return true;
        }
    }
    return false;
}

// Holds what stays the same during one walk: the job's name for messages and the layout to fill.
// It owns neither, so both must outlive it.
class JobStructAnalysis
{
public:
    JobStructAnalysis(const char* jobName, JobStructLayout& layout) : m_JobName(jobName), m_Layout(layout) {}

    /// False after an error, which ends the search.
    bool AnalyseFields(ScriptingClassPtr structClass, uint32_t structOffset, uint32_t inheritedMarks)
    {
        dynamic_array<ScriptingFieldPtr> fields;
        scripting_class_get_fields_list(structClass, fields);
        for (const ScriptingFieldPtr field : fields)
            if (!AnalyseField(field, structOffset, inheritedMarks))
                return false;
        return true;
    }

private:
    // Single bits, so that a field's own marks can be joined with those of the container around
    // it.
    static constexpr uint32_t kReadOnly = 1;
    static constexpr uint32_t kWriteOnly = 2;

    bool AnalyseField(ScriptingFieldPtr field, uint32_t structOffset, uint32_t inheritedMarks)
    {
        const uint32_t offset = structOffset + GetOffsetInStruct(field);
        // Has to be looked at before plain values are passed over, because a valid thread index is
        // an int and would be skipped there.
        if (scripting_field_has_attribute(field, m_Classes.NativeSetThreadIndexAttribute))
        {
            if (IsStaticScriptingField(field) || scripting_type_get_type(scripting_field_get_type(field)) != kInt32)
                return Fail("%s uses [NativeSetThreadIndex], but the field is not an instance int.");
            m_Layout.threadIndices.push_back(offset);
        }
        // Static fields are not part of the job's bytes, so even a static reference is allowed.
        if (IsStaticScriptingField(field) || IsPlainValue(field))
            return true;

        const ScriptingClassPtr fieldClass = GetFieldClass(field);
        if (!scripting_class_is_valuetype(fieldClass))
        {
            // A reference is accepted only if its field is marked to be set to null; the offset is
            // kept so that this can be done.
            if (!scripting_field_has_attribute(field, m_Classes.NativeSetClassTypeToNullOnScheduleAttribute))
                return Fail("%s is not a value type. Job structs may not contain any reference types.");
            m_Layout.clearedReferences.push_back(offset);
            return true;
        }
        if (!Has(fieldClass, m_Classes.NativeContainerAttribute))
        {
            WarnOfUselessMark(field);
            return AnalyseFields(fieldClass, offset, inheritedMarks); // marks on a plain struct say nothing
        }
        // Marks only add up on the way down. A [WriteOnly] container inside a [ReadOnly] one gets
        // 2 | 1 = 3 and is refused as having both.
        const uint32_t marks = inheritedMarks |
                               (scripting_field_has_attribute(field, m_Classes.ReadOnlyAttribute) ? kReadOnly : 0) |
                               (scripting_field_has_attribute(field, m_Classes.WriteOnlyAttribute) ? kWriteOnly : 0);
        // The container is checked first, and its fields are walked only if it passed, since it
        // may hold further containers.
        return AnalyseContainer(field, fieldClass, offset, marks) && AnalyseFields(fieldClass, offset, marks);
    }

    bool AnalyseContainer(ScriptingFieldPtr field, ScriptingClassPtr container, uint32_t offset, uint32_t marks)
    {
        if ((marks & kReadOnly) && (marks & kWriteOnly))
            return Fail("%s can not be marked with both [ReadOnly] and [WriteOnly].");
        // Each Has counts as 0 or 1, so the sum tells how many of the three attributes are there.
        // One at most is allowed.
        if (Has(container, m_Classes.NativeContainerIsAtomicWriteOnlyAttribute) +
                Has(container, m_Classes.NativeContainerSupportsMinMaxWriteRestrictionAttribute) +
                Has(container, m_Classes.NativeContainerIsReadOnlyAttribute) >
            1)
            return Fail("NativeContainer can not be NativeContainerSupportsAtomicWrite and "
                        "NativeContainerSupportsMinMaxWriteRestriction at the same time");

        if (Has(container, m_Classes.NativeContainerSupportsDeferredConvertListToArray))
            m_Layout.deferredLists.push_back(offset);

        if (Has(container, m_Classes.NativeContainerNeedsThreadIndexAttribute))
        {
            // Starts at the container's offset because FindFieldOffset adds to it: for a container
            // at 16 with the index at 24, the result is 40.
            uint32_t threadIndex = offset;
            if (!FindFieldOffset(container, "m_ThreadIndex", threadIndex))
                return Fail(
                    "%s uses [NativeContainerNeedsThreadIndex], but the native container type has no ThreadIndex "
                    "property.");
            m_Layout.threadIndices.push_back(threadIndex);
        }

        // Two attributes have to agree: the field asks for the deallocation, and the type of the
        // container must support it.
        if (!scripting_field_has_attribute(field, m_Classes.DeallocateOnJobCompletionAttribute))
            return true;
        if (!Has(container, m_Classes.NativeContainerSupportsDeallocateOnJobCompletionAttribute))
            return Fail("%s uses [DeallocateOnJobCompletion] but the native container does not support deallocation of "
                        "the memory from a job.");
        // Both start at the container's offset and are searched separately. For a container at 32
        // with the buffer at 0 and the label at 12, they become 32 and 44. The pair is added only
        // when both are found.
        JobStructLayout::OwnedBuffer owned = {offset, offset};
        if (!FindFieldOffset(container, "m_Buffer", owned.buffer) ||
            !FindFieldOffset(container, "m_AllocatorLabel", owned.allocatorLabel))
            return Fail("%s uses the [DeallocateOnJobCompletion] but has no fields named m_Buffer, m_AllocatorLabel. "
                        "This is an internal error in the container type, fields name must match the required names.");
        m_Layout.ownedBuffers.push_back(owned);
        return true;
    }

    /// The job runs all the same: its scripts may free the containers inside by themselves.
    void WarnOfUselessMark(ScriptingFieldPtr field) const
    {
        if (scripting_field_has_attribute(field, m_Classes.DeallocateOnJobCompletionAttribute))
            LogWarning("%s.%s uses [DeallocateOnJobCompletion] but is no native container. What it holds is not "
                       "deallocated.",
                       m_JobName, scripting_field_get_name(field));
    }

    static bool Has(ScriptingClassPtr scriptClass, ScriptingClassPtr attribute)
    {
        return scripting_class_has_attribute(scriptClass, attribute);
    }

    // Returns false in every case, so that a check can report and stop in one statement. The job's
    // name is the only argument, so a format may use one %s and nothing else.
    bool Fail(const char* format)
    {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
#pragma GCC diagnostic ignored "-Wformat-security"
        m_Layout.error = core::Format(format, m_JobName);
#pragma GCC diagnostic pop
        return false;
    }

    const CoreScriptingClasses& m_Classes = GetCoreScriptingClasses();
    const char* m_JobName;
    JobStructLayout& m_Layout;
};
} // namespace

void AnalyseJobStruct(ScriptingClassPtr structClass, const char* jobName, JobStructLayout& layout)
{
    // Set before the walk, so the size is there even if the walk ends with an error.
    layout.structSize = uint32_t(GetScriptingValueSize(structClass));
    // The result is not needed here, because a failure has already left its message in the layout.
    JobStructAnalysis(jobName, layout).AnalyseFields(structClass, 0, 0);
}
