#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <thread>

/// Offers a film under any address that begins with GetAddress().
class FilmServer
{
public:
    explicit FilmServer(std::string film);
    FilmServer(const FilmServer&) = delete;
    ~FilmServer();

    const std::string& GetAddress() const { return m_Address; }
    /// Bytes behind this are never sent: the line breaks there, or it stays open and silent.
    void SetReach(size_t size, bool breaks)
    {
        m_Breaks = breaks;
        m_Reach = size;
    }
    /// The path that was asked for last.
    std::string GetLastPath() const
    {
        const std::lock_guard lock(m_Mutex);
        return m_LastPath;
    }

private:
    void Serve();
    void Answer();

    const std::string m_Film;
    const int m_Socket;
    std::string m_Address;
    mutable std::mutex m_Mutex; // guards the next
    std::string m_LastPath;
    std::atomic<size_t> m_Reach{SIZE_MAX};
    std::atomic<bool> m_Breaks{true};
    std::atomic<int> m_Connection{-1};
    std::thread m_Thread;
};
