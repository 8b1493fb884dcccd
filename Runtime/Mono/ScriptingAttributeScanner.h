#pragma once

#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>
#include <memory>

struct TrenoxAttributes;

/// Tells a scanner which attributes to look for, and where.
class ScriptingAttributeFilter
{
public:
    static constexpr uint32_t kMaximumCount = 16;

    enum Places : uint32_t
    {
        kClasses = 1,
        kMethods = 2,
        kBaseMethods = 4 ///< the methods of the base classes, too
    };

    explicit ScriptingAttributeFilter(uint32_t places) : m_Places(places) {}
    /// Looks for one attribute only.
    ScriptingAttributeFilter(uint32_t places, ScriptingClassPtr attributeClass) : m_Places(places)
    {
        Add(attributeClass);
    }

    /// Reads from the attribute class where it may stand, and whether derived classes inherit it. A null class, which
    /// nobody carries, is left out.
    void Add(ScriptingClassPtr attributeClass);

private:
    friend class ScriptingAttributeScanner;

    struct Entry
    {
        ScriptingClassPtr attributeClass;
        int32_t targets;
        bool isInherited;
    };

    Entry m_Entries[kMaximumCount];
    uint32_t m_Count = 0;
    uint32_t m_Places;
};

/// The attributes of one kind on one class or method. The attribute objects are made when somebody asks for them; what
/// their constructors throw goes to the log, and there are none then.
class ScriptingAttributeList
{
public:
    ScriptingAttributeList() = default;
    ScriptingAttributeList(const ScriptingAttributeList&) = delete;
    ~ScriptingAttributeList() { Clear(); }

    ScriptingClassPtr GetAttributeClass() const { return m_AttributeClass; }
    ScriptingClassPtr GetClass() const { return m_Class; }    ///< the scanned one, even if it inherits the attribute
    ScriptingMethodPtr GetMethod() const { return m_Method; } ///< null for an attribute of the class

    uint32_t Count();
    ScriptingObjectPtr Get(uint32_t index); ///< null beyond the last one

private:
    friend class ScriptingAttributeScanner;

    struct Free
    {
        void operator()(TrenoxAttributes* attributes) const;
    };
    using Attributes = std::unique_ptr<TrenoxAttributes, Free>;

    void Clear();
    ScriptingArrayPtr GetObjects();

    Attributes m_Attributes; // of all kinds
    ScriptingClassPtr m_AttributeClass = nullptr;
    ScriptingClassPtr m_Class = nullptr;
    ScriptingMethodPtr m_Method = nullptr;
    ScriptingGCHandle m_Objects; // an array, once it is made
};

/// Finds the attributes on a class and its methods, or on all classes of an assembly:
///
///     ScriptingAttributeScanner scanner(scriptClass, filter);
///     while (ScriptingAttributeList* found = scanner.Next())
///         Use(found->Get(0));
///
/// From any attached thread.
class ScriptingAttributeScanner
{
public:
    ScriptingAttributeScanner(ScriptingClassPtr scriptClass, const ScriptingAttributeFilter& filter);
    ScriptingAttributeScanner(ScriptingImagePtr image, const ScriptingAttributeFilter& filter);

    /// Returns null at the end. The list that the last call returned is no longer valid then.
    ScriptingAttributeList* Next();

private:
    bool GoToNextPlace();
    bool GoToNextClass();
    bool GoToNextMethod();
    bool FindAttribute(const ScriptingAttributeFilter::Entry& entry);

    const ScriptingAttributeFilter m_Filter;
    ScriptingClassPtr m_OnlyClass = nullptr; // until its turn has come
    ScriptingImagePtr m_Image = nullptr;     // or else all of its classes
    size_t m_NextClass = 0;

    ScriptingClassPtr m_Class = nullptr;
    ScriptingMethodPtr m_Method = nullptr;     // null while the class itself is looked at
    ScriptingClassPtr m_MethodOwner = nullptr; // the class, or one of its base classes
    void* m_MethodIterator = nullptr;
    uint32_t m_NextEntry; // of the filter

    ScriptingAttributeList m_Found;
};

/// A field of attribute objects, by its name. One that does not exist reads as 0 or null.
class ScriptingFieldAccessor
{
public:
    ScriptingFieldAccessor(ScriptingClassPtr attributeClass, const char* name);

    int32_t GetInt(ScriptingAttributeList& attributes, uint32_t index) const;
    ScriptingObjectPtr GetObject(ScriptingAttributeList& attributes, uint32_t index) const;

private:
    ScriptingFieldPtr m_Field;
};
