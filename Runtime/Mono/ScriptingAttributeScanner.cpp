/*
 * Walks script classes and their methods and yields the attributes that a filter asks for. Add
 * turns an attribute class into an entry with its permitted targets and inheritance, and the
 * scanner works on its own copy of the filter. Next tries the entries on the current place, a
 * class or one of its methods, and moves to another place once they are used up. A hit lands in
 * the one list that the scanner owns, so a further call to Next replaces it. The list constructs
 * attribute objects on request, and the field accessor reads values out of them.
 */
#include "Runtime/Mono/ScriptingAttributeScanner.h"

#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingException.h"

#include <utility>

namespace
{
// Where an attribute may stand, as its class says in the numbers of the core library.
constexpr int32_t kOnClass = 0x4;
constexpr int32_t kOnTypes = 0x41C; // classes, structs, enumerations and interfaces
// Constructors (0x20) as well as methods (0x40).
constexpr int32_t kOnMethods = 0x60;
// Every bit is set, so it passes both masks above.
constexpr int32_t kOnAnything = -1;

// A null object or field gives a zeroed T. The runtime writes straight into the local, so T must
// be at least as large as the field.
template <class T>
T GetFieldValue(ScriptingObjectPtr object, ScriptingFieldPtr field)
{
    T value = {};
    if (object && field)
        scripting_field_get_value(object, field, &value);
    return value;
}

/// Core libraries differ in how they name the fields.
void ReadUsage(ScriptingObjectPtr usage, ScriptingClassPtr usageClass, int32_t& targets, bool& isInherited)
{
    // The names go in pairs: the first target field that exists also decides which inheritance
    // field is read. When none exists, the caller's defaults stay.
    static constexpr const char* kNames[][2] = {
        {"_attributeTarget", "_inherited"}, {"m_attributeTarget", "m_inherited"}, {"valid_on", "inherited"}};
    for (const auto& [targetsName, inheritedName] : kNames)
    {
        const ScriptingFieldPtr field = scripting_class_get_field_from_name(usageClass, targetsName);
        if (!field)
            continue;
        targets = GetFieldValue<int32_t>(usage, field);
        isInherited = GetFieldValue<bool>(usage, scripting_class_get_field_from_name(usageClass, inheritedName));
        return;
    }
}
} // namespace

void ScriptingAttributeFilter::Add(ScriptingClassPtr attributeClass)
{
    if (!attributeClass || m_Count == kMaximumCount)
        return;
    Entry& entry = m_Entries[m_Count++];
    // These defaults remain when no usage is found below the Attribute class.
    entry = {attributeClass, kOnAnything, true};

    const CommonScriptingClasses& common = GetCommonScriptingClasses();
    if (attributeClass == common.attributeUsageAttribute)
    {
        // Set directly, without constructing a usage object; isInherited stays true.
        entry.targets = kOnClass;
        return;
    }
    // The nearest class with a usage decides, so a derived attribute without one takes that of its
    // base. A usage of 0x40 without inheritance makes the entry {class, 0x40, false}; 0x40 &
    // kOnTypes is 0, so classes are passed over later.
    for (ScriptingClassPtr each = attributeClass; each && each != common.attribute;
         each = scripting_class_get_parent(each))
    {
        TrenoxAttributes* attributes = scripting_custom_attrs_from_class(each);
        if (!attributes)
            continue;
        // Kept in a variable, because the attributes are freed before the last test.
        const bool hasUsage = scripting_custom_attrs_has_attr(attributes, common.attributeUsageAttribute);
        if (hasUsage)
            ReadUsage(scripting_custom_attrs_get_attr(attributes, common.attributeUsageAttribute),
                      common.attributeUsageAttribute, entry.targets, entry.isInherited);
        scripting_custom_attrs_free(attributes);
        if (hasUsage)
            return;
    }
}

void ScriptingAttributeList::Free::operator()(TrenoxAttributes* attributes) const
{
    scripting_custom_attrs_free(attributes);
}

void ScriptingAttributeList::Clear()
{
    // With the old handle left in place, GetObjects would hand out the objects of the previous
    // hit. The class and method pointers stay until another hit overwrites them.
    m_Objects.ReleaseAndClear();
    m_Attributes.reset();
}

ScriptingArrayPtr ScriptingAttributeList::GetObjects()
{
    if (!m_Objects.HasHandle())
    {
        ScriptingExceptionPtr exception = nullptr;
        // This constructs the whole set, not just the kind searched for, so an exception from
        // another attribute also leaves nothing to return. No handle is stored then, and a later
        // call constructs again.
        const ScriptingArrayPtr objects = scripting_custom_attrs_construct(m_Attributes.get(), &exception);
        if (exception)
            LogScriptingException(exception, 0);
        else
            m_Objects.AcquireStrong(reinterpret_cast<ScriptingObjectPtr>(objects));
    }
    return reinterpret_cast<ScriptingArrayPtr>(m_Objects.Resolve());
}

ScriptingObjectPtr ScriptingAttributeList::Get(uint32_t index)
{
    const ScriptingArrayPtr objects = GetObjects();
    for (uint32_t i = 0; i < GetScriptingArrayLength(objects); ++i)
    {
        const ScriptingObjectPtr object = GetScriptingArrayElement(objects, i);
        // The index goes down only on a match. For objects A, B, A and index 1, the first A lowers
        // it to 0, B is passed over, and the last A is returned.
        if (scripting_class_has_parent(scripting_object_get_class(object), m_AttributeClass) && index-- == 0)
            return object;
    }
    return nullptr;
}

uint32_t ScriptingAttributeList::Count()
{
    uint32_t count = 0;
    // Two matches take three calls of Get, the last of which returns null.
    while (Get(count))
        ++count;
    return count;
}

// Starting with the entries used up makes the first Next go to a place before it tries an entry. A
// null class ends the scan at once.
ScriptingAttributeScanner::ScriptingAttributeScanner(ScriptingClassPtr scriptClass,
                                                     const ScriptingAttributeFilter& filter)
    : m_Filter(filter), m_OnlyClass(scriptClass), m_NextEntry(filter.m_Count)
{
}

ScriptingAttributeScanner::ScriptingAttributeScanner(ScriptingImagePtr image, const ScriptingAttributeFilter& filter)
    : m_Filter(filter), m_Image(image), m_NextEntry(filter.m_Count)
{
}

ScriptingAttributeList* ScriptingAttributeScanner::Next()
{
    m_Found.Clear();
    for (;;)
    {
        // m_NextEntry moves on before the result is known, so the call after a hit continues with
        // the following entry, and one place can yield several attributes.
        while (m_NextEntry < m_Filter.m_Count)
            if (FindAttribute(m_Filter.m_Entries[m_NextEntry++]))
                return &m_Found;
        if (!GoToNextPlace())
            return nullptr;
        m_NextEntry = 0;
    }
}

bool ScriptingAttributeScanner::GoToNextPlace()
{
    // Methods of the current class come before the next class. At the start there is no method
    // owner, so this falls through to the first class.
    return ((m_Filter.m_Places & ScriptingAttributeFilter::kMethods) && GoToNextMethod()) || GoToNextClass();
}

bool ScriptingAttributeScanner::GoToNextMethod()
{
    while (m_MethodOwner)
    {
        m_Method = scripting_class_get_methods(m_MethodOwner, &m_MethodIterator);
        if (m_Method)
            return true;
        // The iterator belongs to the class just finished; a base class, or the next scanned
        // class, has to start from null.
        m_MethodIterator = nullptr;
        m_MethodOwner = m_Filter.m_Places & ScriptingAttributeFilter::kBaseMethods
                            ? scripting_class_get_parent(m_MethodOwner)
                            : nullptr;
    }
    return false;
}

bool ScriptingAttributeScanner::GoToNextClass()
{
    // The exchange hands out a single class once. The second time there is neither a class nor an
    // image, and the scan ends.
    m_Class = std::exchange(m_OnlyClass, nullptr);
    while (!m_Class && m_Image && m_NextClass < scripting_image_get_class_count(m_Image))
        m_Class = scripting_image_get_class(m_Image, m_NextClass++);
    m_Method = nullptr;
    m_MethodOwner = m_Class;
    return m_Class;
}

bool ScriptingAttributeScanner::FindAttribute(const ScriptingAttributeFilter::Entry& entry)
{
    // Without kClasses, classes are still visited, but only to reach their methods.
    if (!(entry.targets & (m_Method ? kOnMethods : kOnTypes)) ||
        (!m_Method && !(m_Filter.m_Places & ScriptingAttributeFilter::kClasses)))
        return false;

    const CommonScriptingClasses& common = GetCommonScriptingClasses();
    ScriptingClassPtr carrier = m_Class;
    do
    {
        ScriptingAttributeList::Attributes attributes(m_Method ? scripting_custom_attrs_from_method(m_Method)
                                                               : scripting_custom_attrs_from_class(carrier));
        if (attributes && scripting_custom_attrs_has_attr(attributes.get(), entry.attributeClass))
        {
            m_Found.m_Attributes = std::move(attributes);
            m_Found.m_AttributeClass = entry.attributeClass;
            m_Found.m_Class = m_Class;
            m_Found.m_Method = m_Method;
            return true;
        }
        // Only classes inherit here; a method is looked at once. The test comes last, so the
        // scanned class is checked even if it is Object or ValueType, which are not searched as
        // base classes.
        carrier = scripting_class_get_parent(carrier);
    } while (!m_Method && entry.isInherited && carrier && carrier != common.object && carrier != common.valueType);
    return false;
}

ScriptingFieldAccessor::ScriptingFieldAccessor(ScriptingClassPtr attributeClass, const char* name)
    : m_Field(attributeClass ? scripting_class_get_field_from_name(attributeClass, name) : nullptr)
{
}

int32_t ScriptingFieldAccessor::GetInt(ScriptingAttributeList& attributes, uint32_t index) const
{
    // An index past the end gives 0, just as a missing field does, so 0 does not prove that the
    // attribute is there.
    return GetFieldValue<int32_t>(attributes.Get(index), m_Field);
}

ScriptingObjectPtr ScriptingFieldAccessor::GetObject(ScriptingAttributeList& attributes, uint32_t index) const
{
    return GetFieldValue<ScriptingObjectPtr>(attributes.Get(index), m_Field);
}
