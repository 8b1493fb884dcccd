#pragma once

#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/Collision/Shape2D.h"
#include "Runtime/Core/DynamicArray.h"

#include <utility>

/// Shapes that a collider has made, on their way to its body:
///
///     shapes.Add<CircleShape2D>(radius, center);
///
/// Bodies clone them; these end with the list.
class PreparedShapes2D
{
public:
    explicit PreparedShapes2D(BlockAllocator2D& allocator) : m_Allocator(allocator) {}
    ~PreparedShapes2D()
    {
        for (Shape2D* shape : m_Shapes)
            Shape2D::Destroy(shape, m_Allocator);
    }
    PreparedShapes2D(const PreparedShapes2D&) = delete;
    PreparedShapes2D& operator=(const PreparedShapes2D&) = delete;

    template <class Shape, class... Arguments>
    Shape& Add(Arguments&&... arguments)
    {
        Shape* shape = m_Allocator.New<Shape>(std::forward<Arguments>(arguments)...);
        m_Shapes.push_back(shape);
        return *shape;
    }

    template <class Predicate>
    void EraseIf(const Predicate& isUnwanted)
    {
        for (Shape2D*& shape : m_Shapes)
            if (isUnwanted(*shape))
                Shape2D::Destroy(std::exchange(shape, nullptr), m_Allocator);
        erase(m_Shapes, nullptr);
    }

    Shape2D& GetLast() { return *m_Shapes.back(); }
    bool IsEmpty() const { return m_Shapes.empty(); }
    size_t GetCount() const { return m_Shapes.size(); }
    Shape2D*& operator[](size_t index) { return m_Shapes[index]; }
    Shape2D* operator[](size_t index) const { return m_Shapes[index]; }

private:
    BlockAllocator2D& m_Allocator;
    dynamic_array<Shape2D*> m_Shapes{kMemTempAlloc};
};
