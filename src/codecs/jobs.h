// Runs jobs on several threads, for strips, tiles and bands that are coded independently of each other.
#pragma once

#include <cstdint>
#include <functional>

#include <QByteArray>

namespace pixolan {

// Runs the jobs 0 to `count` - 1; each thread takes the next one when it is free. Thread 0 is the calling
// one, the only one that may report progress. No job is begun after one has returned false or raised an
// exception, which is raised again here.
void RunJobs(int threads, int64_t count, const std::function<bool(int thread, int64_t job)>& work);

// Does the same for jobs whose results go into one file. `take` gets the results on the calling thread, in
// the order of the jobs, and returns false to stop.
void RunJobsInOrder(int threads, int64_t count,
                    const std::function<QByteArray(int thread, int64_t job)>& make,
                    const std::function<bool(int64_t job, const QByteArray& result)>& take);

}
