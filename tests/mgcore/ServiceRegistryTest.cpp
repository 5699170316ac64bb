/*
 * Checks in which order a registry starts and stops its services, and how reference-counted
 * service objects behave without one. The services of the registry tests write into one shared
 * log, so a single comparison proves both the order and the number of starts and stops. Registries
 * are made through the fixture, which takes them down after the test body, while the services and
 * the log still exist. The last two tests call Acquire and Release directly: one in a single
 * thread, one with several threads that meet a start in progress.
 */
#include "mgcore/ServiceRegistry.h"

#include <atomic>
#include <initializer_list>
#include <string>
#include <thread>
#include <vector>

namespace {

// Writes "+" and its name to a log when it starts, and "-" when it stops. Belongs to its test instead of the process.
class TestService final : public RefcountedServiceObject {
public:
    TestService(const char* name, std::string& log) : m_name(name), m_log(log) {}
    std::vector<IServiceObject*> needs;
    MgErr startResult = kErrNone;
    MgErr stopResult = kErrNone;

    // The result of the stop comes back through the pointer. What ReleaseLast returns is ignored,
    // since the object is a member of the fixture and its storage does not end with the last
    // release.
    MgErr Release() override {
        MgErr result = kErrNone;
        ReleaseLast(&result);
        return result;
    }
    const char* GetName() const override { return m_name; }
    void GetDependencies(IServiceDependencyList& list) override {
        for (IServiceObject* service : needs) list.Add(service);
    }

private:
    MgErr Initialize() override {
        m_log.append("+").append(m_name);
        return startResult;
    }
    MgErr Uninitialize() override {
        m_log.append("-").append(m_name);
        return stopResult;
    }

    const char* m_name;
    std::string& m_log;
};

class ServiceRegistryTest : public testing::Test {
protected:
    // The body runs before the members are destroyed, so the services can still write to the log
    // while they stop. The newest registry goes first because its services may need some that an
    // older one started.
    ~ServiceRegistryTest() override {
        for (auto registry = m_registries.rbegin(); registry != m_registries.rend(); ++registry) {
            (*registry)->UninitializeAll();
            (*registry)->Destroy();
        }
    }
    // The registry takes an array that ends with a null pointer. That array is gone when this
    // returns, but the services must live as long as the registry.
    IServiceRegistry* Make(std::initializer_list<IServiceObject*> services) {
        std::vector<IServiceObject*> list(services);
        list.push_back(nullptr);
        return m_registries.emplace_back(CreateServiceRegistry(list.data()));
    }

    std::string log;
    // Declared after the log, since each service keeps a reference to it: the log is built first
    // and destroyed last.
    TestService a{"A", log}, b{"B", log}, c{"C", log};

private:
    std::vector<IServiceRegistry*> m_registries;
};

TEST_F(ServiceRegistryTest, StartsWhatIsNeededFirstAndStopsInReverse) {
    a.needs = {&b};
    b.needs = {&c};
    IServiceRegistry* registry = Make({&a, &b, &c});
    EXPECT_EQ(0, registry->InitializeAll());
    EXPECT_EQ("+C+B+A", log);
    // While the services are started, the set cannot change: both calls give 42, and the stop
    // below still covers all three.
    EXPECT_EQ(42, registry->Register(&a));
    EXPECT_EQ(42, registry->Unregister(&a));
    EXPECT_EQ(0, registry->UninitializeAll());
    EXPECT_EQ("+C+B+A-A-B-C", log);
}

// C starts, then B writes its "+" and returns 5, so A is never started. The stop afterwards
// reaches only C: a service whose start failed gets no Uninitialize.
TEST_F(ServiceRegistryTest, StopsStartingAtTheFirstFailure) {
    a.needs = {&b};
    b.needs = {&c};
    b.startResult = 5;
    IServiceRegistry* registry = Make({&a, &b, &c});
    EXPECT_EQ(5, registry->InitializeAll());
    // Gives the stored 5 again without a second start, as the log below has just one "+B".
    EXPECT_EQ(5, b.Acquire()) << "the failure stays";
    EXPECT_EQ(0, registry->UninitializeAll());
    EXPECT_EQ("+C+B-C", log);
}

TEST_F(ServiceRegistryTest, GoesOnBehindAServiceThatFailsToStop) {
    a.needs = {&b};
    a.stopResult = 6;
    IServiceRegistry* registry = Make({&a, &b});
    EXPECT_EQ(0, registry->InitializeAll());
    // A reports 6, yet B is stopped after it and the 6 is still returned. The second call finds
    // nothing left to stop and gives 0.
    EXPECT_EQ(6, registry->UninitializeAll());
    EXPECT_EQ(0, registry->UninitializeAll());
    EXPECT_EQ("+B+A-A-B", log) << "each is released once";
}

// C is missing from the second registry, but it already runs, so A may depend on it. A dependency
// that is neither registered nor started ends the process, as a test below shows.
TEST_F(ServiceRegistryTest, AcceptsWhatAnEarlierRegistryStarted) {
    a.needs = {&c};
    EXPECT_EQ(0, Make({&c})->InitializeAll());
    EXPECT_EQ(0, Make({&a})->InitializeAll());
    EXPECT_EQ("+C+A", log);
}

TEST_F(ServiceRegistryTest, RegistersEachServiceOnce) {
    IServiceRegistry* registry = Make({&a});
    // Result 1 stands for a refused change: a duplicate, a null pointer or, further down, a
    // service that is no longer registered.
    EXPECT_EQ(1, registry->Register(&a));
    EXPECT_EQ(1, registry->Register(nullptr));
    EXPECT_EQ(0, registry->Unregister(&a));
    EXPECT_EQ(1, registry->Unregister(&a));
    EXPECT_FALSE(registry->IsRegistered(&a));
    EXPECT_EQ(nullptr, CreateServiceRegistry(nullptr));
}

// EXPECT_DEATH runs its statement in a child process, so the registries made there never reach the
// fixture of this one. A duplicate in the initial list is fatal, while Register only returns 1 for
// it.
TEST_F(ServiceRegistryTest, EndsTheProcessOverBrokenSets) {
    a.needs = {&b};
    EXPECT_DEATH(Make({&a})->InitializeAll(), "Service \"A\" has a dependency \"B\" that does not exist!");
    b.needs = {&a};
    EXPECT_DEATH(Make({&a, &b})->InitializeAll(), "Service dependencies form a cycle");
    EXPECT_DEATH(Make({&c, &c}), "already been registered that has the name \"C\"");
}

TEST_F(ServiceRegistryTest, DependencyListHoldsUpTo1024) {
    ServiceDependencyList list;
    // Null is skipped and takes no place, so the 1024 entries after it still fit. Repeated
    // services do count. The last one, i = 1023, is odd and therefore &a.
    list.Add(nullptr);
    for (int i = 0; i < 1024; i++) list.Add(i % 2 ? &a : &b);
    EXPECT_EQ(1024u, list.Count());
    EXPECT_EQ(&a, list.At(1023));
    // The dots match the parentheses of the message, which would form a group in a regular
    // expression.
    EXPECT_DEATH(list.Add(&c), "Too many service dependencies .1024.");
    EXPECT_DEATH(list.At(1024), "index 1024 not in range 0..1024");
}

struct Process_Service final : RefcountedServiceObject_T<Process_Service> {
    static inline int alive = 0;
    Process_Service() { alive++; }
    ~Process_Service() override { alive--; }
    const char* GetName() const override { return "Process"; }
};

TEST(ServiceObjectTest, LivesUntilTheLastRelease) {
    // The second round proves that Instance makes a new object after the last release destroyed
    // the first one. Two calls of Acquire need two of Release: alive is 1 after the first and 0
    // after the second.
    for (int round = 0; round < 2; round++) {
        IServiceObject* service = Process_Service::Instance();
        service->Acquire();
        service->Acquire();
        service->Release();
        EXPECT_EQ(1, Process_Service::alive);
        service->Release();
        EXPECT_EQ(0, Process_Service::alive);
    }
}

// Starts only when every other thread is about to acquire it, so that they meet it in the middle.
struct Slow_Service final : RefcountedServiceObject_T<Slow_Service> {
    static constexpr int kOthers = 6;
    std::atomic<bool> starting{false};
    std::atomic<int> asking{0};
    MgErr ownResult = 0;

    const char* GetName() const override { return "Slow"; }
    // Acquire from inside the start returns at once with 42 instead of waiting. The flag then lets
    // the other threads go, and the loop holds the start open until all six have announced
    // themselves.
    MgErr Initialize() override {
        ownResult = Acquire();
        starting = true;
        while (asking < kOthers) std::this_thread::yield();
        return 7;
    }
};

TEST(ServiceObjectThreadTest, AcquireWaitsForARunningStart) {
    Slow_Service* service = Slow_Service::Instance();
    std::thread first([&] { EXPECT_EQ(7, service->Acquire()); });
    std::vector<std::thread> others;
    for (int i = 0; i < Slow_Service::kOthers; i++) {
        others.emplace_back([&] {
            while (!service->starting) std::this_thread::yield();
            // Counted before Acquire, because Initialize waits for this number: counting
            // afterwards would block both sides for ever.
            service->asking++;
            EXPECT_EQ(7, service->Acquire());
        });
    }
    first.join();
    for (std::thread& other : others) other.join();
    EXPECT_EQ(42, service->ownResult) << "waiting for itself would never end";
    // One release for each call of Acquire, also for those that gave an error: six other threads,
    // the first one and the call inside Initialize make eight.
    for (int i = 0; i < Slow_Service::kOthers + 2; i++) service->Release();
}

}  // namespace
