import { readAgentEvent } from '#ui/workspace-state/conversation/events.ts'
import { createConversationClient } from '#ui/workspace-state/conversation/client.ts'
import { createManyLines } from '../../../service/demo/bulk.ts'
import { writeConversation } from '../../../service/demo/build.ts'
const pageSize=80
function load(count:number){
  const { messages } = writeConversation('agent_bench','main','Bench',createManyLines(count),{endedMinutesAgo:1,pictures:new Map()})
  const page=(end:number):any=>({conversation_id:'main',messages:messages.slice(Math.max(0,end-pageSize),end),older_cursor:end>pageSize?String(end-pageSize):null,can_send:true,has_active_run:false})
  const client=createConversationClient(page(count)); client.connection('connected'); client.snapshot(page(count))
  for(let end=count-pageSize;end>0;end-=pageSize) if(!client.prependHistory(page(end),String(end))) throw Error('x')
  return client
}
function run(count:number, kind:string){
  const client=load(count); const n=400
  const t=performance.now()
  for(let i=0;i<n;i++){
    const run_id = kind==='sameRun'? 'run_b' : 'run_'+i
    const data={conversation_id:'main', run_id, message:{id:'new_'+i, role:i%2?'user':'assistant', text:'Text '+i, run_id, created_at:new Date().toISOString()}}
    const e=readAgentEvent('message',JSON.stringify(data)) as any
    client.event(e)
  }
  const r=(performance.now()-t)/n
  client.dispose(); return r
}
const med=(a:number[])=>Math.min(...a)
for (const kind of ['sameRun','newRun']) {
  const s:number[]=[],l:number[]=[]
  for(let i=0;i<8;i++){ s.push(run(300,kind)); l.push(run(3000,kind)) }
  console.log(kind, 'short', med(s.slice(1)).toFixed(4), 'long', med(l.slice(1)).toFixed(4), (med(l.slice(1))/med(s.slice(1))).toFixed(2))
}
