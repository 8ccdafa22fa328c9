#include "bus/error.h"

#include <array>

namespace pelmo::bus {
namespace {

constexpr std::array kTexts = {
    "没有错误",
    "分配内存失败",
    "获取mlane头部的元数据描述失败",
    "初始化日志系统失败",
    "解析通信地址十进制点分表示模板失败",
    "点分十进制通信地址串不正确",
    "向代理系统注册业务ID失败",
    "通过shmget分配共享内存失败",
    "通过shmat加载共享内存失败",
    "生成共享内存的key值失败",
    "通道共享内存校验失败",
    "传递给接口的参数不对",
    "Mlane系统还没有初始化",
    "已分配mlane句柄数据已经达到设定的最大数目，不能在分配",
    "mlane处理句柄无效",
    "一个mlane处理句柄所管理的通道数已经到达上限",
    "通过指定地址绑定不到任何通道",
    "mlane句柄没有绑定任何通信通道",
    "通道共享内存中记录的地址信息与GCIM中记录的地址信息不一致",
    "与mlane句柄管理的任何通道的对端地址都不匹配",
    "没有与指定源地址和目的地址匹配的通道",
    "mlane头部打包失败",
    "mlane头部打包信息长度超过了最大预定长度",
    "mlane发送消息通道已满，不能再发送数据",
    "mlane消息接收通道已空，没有任何消息可接收",
    "通道中数据长度错误，只有丢弃此数据才能恢复正常",
    "接收数据的缓冲区太小，不足以接收整个数据包",
    "mlane消息头部解包失败",
    "受最大转发路由跳点限制，不能继续转发",
    "路由信息无效",
    "GCIM的配置不正确",
    "shmctl操作共享内存失败",
    "管理的中转通道数已经到达最大数目限制",
    "校验数据包头部失败",
    "数据通道正在使用，不能删除此通道的共享内存",
    "不支持的option",
    "选项值不正确",
    "mlane channel保存核心数据的头部结构指针为NULL",
    "MLane channel共享内存数据中记录的Magic匹配不上",
    "Mlane 数据通道中的字节对齐设置不正确",
    "MLANE  通道所需大小与共享内存实际大小不一致",
    "MLANE 数据通道的大小与 指定配置的值不一致",
    "MLane 通道队列中的参数不正确",
    "不应该使用特殊的MLANE地址",
    "没有匹配的对端进程",
    "没有更多的peer进程",
    "接收地址的缓冲区太小，不足以接收所有的peer地址",
    "路由共享内存校验失败",
    "地址映射共享内存校验失败",
    "一个mlane处理句柄所管理的绑定地址数已经到达上限",
    "已经在普通模式下init成功，不能再调用mlane_automatic_init",
    "已经在自动模式下init成功，不能再调用mlane_init/mlane_init_ex",
    "连接mlaned失败",
    "获取mlaned mgr的meta失败",
    "vpk操作失败",
    "与mlaned的交互失败",
    "mlaned返回出错信息",
    "目标地址非法",
    "所调用的函数不能在当前模式下使用",
    "通道两端都匹配到路由",
    "已经绑定过地址，不能再绑定",
    "操作超时",
    "zookeeper操作失败",
    "地址已被其他进程绑定",
    "接口只能在init之前调用",
    "mlane未初始化为自动化模式",
    "未注册消息处理回调函数",
    "notify socket出错需要重置",
    "获取mlaned notify的meta失败",
    "zookeeper鉴权失败",
};

}  // namespace

const char* mlane_error_string(int32_t result) {
  if (result >= 0) return kTexts[0];
  const uint32_t index = (static_cast<uint32_t>(result) & 0xFFFF) - 0x400;
  return index < kTexts.size() ? kTexts[index] : "未知错误";
}

}  // namespace pelmo::bus
