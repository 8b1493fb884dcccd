#pragma once

/// A queue of objects that hold the link themselves, in a member `T* nextInQueue`. It allocates nothing. An object is
/// in one queue at a time, and may go into another as soon as it has been popped. The queue's owner locks it.
template <class T>
class IntrusiveQueue
{
public:
    IntrusiveQueue() = default;
    IntrusiveQueue(const IntrusiveQueue&) = delete;
    IntrusiveQueue& operator=(const IntrusiveQueue&) = delete;

    bool IsEmpty() const { return !m_First; }
    T* GetFirst() const { return m_First; }

    void Push(T& object)
    {
        object.nextInQueue = nullptr;
        *m_End = &object;
        m_End = &object.nextInQueue;
    }

    /// Returns null when the queue is empty.
    T* Pop()
    {
        T* object = m_First;
        if (object)
            m_First = object->nextInQueue;
        if (!m_First)
            m_End = &m_First;
        return object;
    }

private:
    T* m_First = nullptr;
    T** m_End = &m_First; // the link that the next object goes into
};
