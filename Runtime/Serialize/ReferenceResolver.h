#pragma once

#include "Runtime/Serialize/SerializedObjectIdentifier.h"

#include <utility>

class Object;

/// Finds what stored references lead to, in place of the persistent manager, for files that it doesn't know. It counts
/// for the references that its thread reads:
///
///     ReferenceResolver::Scope scope(&resolver);
///     file.ReadObject(pathID, true, true, object);
class ReferenceResolver
{
public:
    /// The instance ID of the object that a file names so; 0 for none.
    virtual int32_t ResolveInstanceID(const LocalSerializedObjectIdentifier& identifier) = 0;

    /// Finds an object that the resolver is responsible for, registered or not. Returns null for all others.
    virtual Object* FindObject(int32_t instanceID) = 0;

    /// Returns null when the persistent manager's rules hold.
    static ReferenceResolver* Current() { return s_Current; }

    class Scope
    {
    public:
        explicit Scope(ReferenceResolver* resolver) : m_Previous(std::exchange(s_Current, resolver)) {}
        Scope(const Scope&) = delete;
        ~Scope() { s_Current = m_Previous; }

    private:
        ReferenceResolver* m_Previous;
    };

protected:
    ~ReferenceResolver() = default;

private:
    static inline thread_local constinit ReferenceResolver* s_Current = nullptr;
};
