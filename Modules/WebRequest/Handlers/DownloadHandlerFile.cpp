/*
 * Writes the downloaded bytes to a file, under one mutex, so that an abort can't close the file in
 * the middle of a write.
 */
#include "Modules/WebRequest/Handlers/DownloadHandlerFile.h"

bool DownloadHandlerFile::Open(core::string_ref path, bool append)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Appends = append;
    return !path.empty() && m_File.Open(path, append ? kFileModeAppend : kFileModeWrite);
}

size_t DownloadHandlerFile::OnReceiveData(const uint8_t* data, size_t length)
{
    Mutex::AutoLock lock(m_Mutex);
    if (!m_File.IsOpen())
        return 0;
    // One write may take only a part, and the loop goes on with the rest. A write of 0 bytes has
    // to count as a failure, or the loop would never end.
    for (size_t done = 0; done < length;)
    {
        uint64_t written = 0;
        if (!m_File.Write(length - done, data + done, written) || written == 0)
            return 0;
        done += written;
    }
    m_ReceivedBytes += length;
    return length;
}

void DownloadHandlerFile::CompleteContent()
{
    Mutex::AutoLock lock(m_Mutex);
    m_File.Close();
    m_IsDone = true;
}

void DownloadHandlerFile::OnAbort()
{
    Mutex::AutoLock lock(m_Mutex);
    // CompleteContent closes the file, so an abort that comes later leaves the finished file
    // alone.
    if (!m_File.IsOpen())
        return;
    m_File.Close();
    if (m_RemovesFileOnAbort)
        m_File.GetEntry().Delete();
}
